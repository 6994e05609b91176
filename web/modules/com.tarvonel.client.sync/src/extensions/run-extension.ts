import { ExtensionRunner } from "#lib/api";
import { withFallback } from "#lib/utils";
import type { SyncStep } from "../sync-step.ts";

/** Runs one of the after-sync extensions early, because a step needs its work. If the extension fails, the step doesn't. */
export async function runExtension(step: SyncStep, name: string, parameters: object): Promise<void> {
  const extensionClassName = `com.tarvonel.client.offline.sal.model.sync.extensions.${name}`;
  const work = ExtensionRunner.run(step.getSyncManager(), "com.tarvonel.client.sync.extensions", {
    ...parameters,
    extensionClassName,
  });
  await withFallback(work, () => undefined);
  step.__logger.info(`Completed Extension ${extensionClassName}`);
}
