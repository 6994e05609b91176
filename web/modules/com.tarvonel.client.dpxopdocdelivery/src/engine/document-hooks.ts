import { KLOR } from "#lib/utils";
import type { Callback } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";

interface Qualification {
  isQualified: boolean;
  errorMessage?: string;
}

/** The functions that the platform supplies to documents. */
export interface DocumentHooks {
  getQualificationInfo(recordId: string, processId: string, callback: (qualification: Qualification) => void): void;
  /** Calls back when the message has been read. */
  alert(message: string, closed: Callback): void;
  navigateBack(returnUrl?: string): void;
  /** `SET001` says what happens to a draft that lacks mandatory signatures: "Allow", "Warn" or "Disallow". */
  getSettingsInfo(): { SET001?: string };
  /** Only on platforms that can warn. */
  confirm?(question: string): boolean;
}

/** Whether a document may be made for the record. If not, the technician is told why, and then `closed` is called. */
export async function isQualified(
  recordId: string,
  processId: string,
  { closed = { handler() {} }, returnUrl }: { closed?: Callback; returnUrl?: string },
): Promise<boolean> {
  const hooks = documentHooks();
  const { isQualified, errorMessage = "" } = await new Promise<Qualification>((resolve) =>
    hooks.getQualificationInfo(recordId, processId, resolve),
  );
  if (!isQualified) {
    hooks.alert(errorMessage, closed);
    hooks.navigateBack(returnUrl);
  }
  return isQualified;
}

/** Whether a draft may be finished although signatures are missing. */
export function allowsUnsigned(textOf: (tag: string) => string | undefined): boolean {
  const hooks = documentHooks();
  const policy = hooks.getSettingsInfo().SET001;
  if (policy === "Warn") return hooks.confirm?.(textOf("DPX004_TAG007") ?? "") === true;
  if (policy === "Disallow") hooks.alert(textOf("DPX004_TAG008") ?? "", { handler() {} });
  return policy !== "Disallow";
}

function documentHooks(): DocumentHooks {
  return KLOR.getClient().getServiceInstance(
    "com.tarvonel.client.dpxopdoc.platformspecifics" as string,
  ) as DocumentHooks;
}
