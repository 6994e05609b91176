import { KLOR } from "#lib/utils";
import type { Callback } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";

export interface Qualification {
  isQualified: boolean;
  errorMessage?: string;
}

/** What documents leave to the platform that they run on. */
export interface DocumentHooks {
  getQualificationInfo(recordId: string, processId: string, callback: (qualification: Qualification) => void): void;
  /** Calls back when the message has been read. */
  alert(message: string, closed: Callback): void;
  navigateBack(returnUrl?: string): void;
  /** `SET001` says what happens to a draft that lacks mandatory signatures: "Allow", "Warn" or "Disallow". */
  getSettingsInfo(): { SET001?: string };
  /** Only platforms that warn have it. */
  confirm?(question: string): boolean;
}

export function documentHooks(): DocumentHooks {
  return KLOR.getClient().getServiceInstance(
    "com.tarvonel.client.dpxopdoc.platformspecifics" as string,
  ) as DocumentHooks;
}

/** Whether a draft may go out although somebody has still to sign. */
export function allowsUnsigned(textOf: (tag: string) => string | undefined): boolean {
  const hooks = documentHooks();
  const policy = hooks.getSettingsInfo().SET001;
  if (policy === "Warn") return hooks.confirm?.(textOf("DPX004_TAG007") ?? "") ?? true;
  if (policy === "Disallow") hooks.alert(textOf("DPX004_TAG008") ?? "", { handler() {} });
  return policy !== "Disallow";
}
