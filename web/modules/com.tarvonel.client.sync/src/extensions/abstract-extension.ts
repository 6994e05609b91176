import { AbstractExtension as FrameworkExtension } from "#lib/api";
import type { Logger } from "#lib/services/logging";
import { KLOR } from "#lib/utils";

/** The base of what runs after a sync. Its caller is the sync manager. */
export abstract class AbstractExtension extends FrameworkExtension {}

/** By these sources support finds what the extensions have done. */
export function extensionLogger(
  source: "SYNC-EXT-DPXObjectField" | "SYNC-EXT-InstallBase" | "KLORProcess-Checklist-EXT",
): Logger {
  return KLOR.getLoggingService().getLogger(source);
}

KLOR.Package("com.tarvonel.client.sync.api").Class("AbstractExtension", AbstractExtension);
