import { AbstractExtension as FrameworkExtension } from "#lib/api";
import { KLOR } from "#lib/utils";

/** The base of extensions that run after a sync. Their caller is the sync manager. */
export abstract class AbstractExtension extends FrameworkExtension {}

KLOR.Package("com.tarvonel.client.sync.api").Class("AbstractExtension", AbstractExtension);
