import { ExtensionRunner } from "#lib/api";
import type { Outcome } from "#lib/utils";
import { withFallback } from "#lib/utils";

/** Lets the page learn what the changed tables say. Nobody has to deal with a failure. */
export function refillMetadataCaches(extension: object): Outcome<unknown> {
  return withFallback(ExtensionRunner.run(extension, "com.tarvonel.client.onFrameworkLoad"), () => undefined);
}
