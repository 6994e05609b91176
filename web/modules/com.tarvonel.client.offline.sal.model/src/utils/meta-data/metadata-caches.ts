import { ExtensionRunner } from "#lib/api";
import type { Outcome } from "#lib/utils";
import { withFallback } from "#lib/utils";

/** Makes the page read the changed metadata again. A failure is logged. */
export function refillMetadataCaches(extension: object): Outcome<unknown> {
  return withFallback(ExtensionRunner.run(extension, "com.tarvonel.client.onFrameworkLoad"), () => undefined);
}
