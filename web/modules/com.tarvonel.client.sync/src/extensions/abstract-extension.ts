import { AbstractExtension as FrameworkExtension } from "#lib/api";
import { KLOR } from "#lib/utils";

/** The base of what runs after a sync. Its caller is the sync manager. */
export abstract class AbstractExtension extends FrameworkExtension {}

KLOR.Package("com.tarvonel.client.sync.api").Class("AbstractExtension", AbstractExtension);
