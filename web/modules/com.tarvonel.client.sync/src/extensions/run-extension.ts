import { ExtensionRunner } from "#lib/api";
import { withFallback } from "#lib/utils";
import type { SyncStep } from "../sync-step.ts";

/** Lets one of the extensions for a sync's end do its work for a step. A failure of its own doesn't fail the step. */
export async function runExtension(step: SyncStep, name: string, parameters: object): Promise<void> {
  const extensionClassName = `com.tarvonel.client.offline.sal.model.sync.extensions.${name}`;
  const work = ExtensionRunner.run(step.getSyncManager(), "com.tarvonel.client.sync.extensions", {
    ...parameters,
    extensionClassName,
  });
  await withFallback(work, () => undefined);
  step.__logger.info(`Completed Extension ${extensionClassName}`);
}
