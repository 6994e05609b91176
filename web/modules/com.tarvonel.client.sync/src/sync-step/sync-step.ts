import { KLOR } from "#lib/utils";
import { StepAttachmentFiles } from "./attachment-files.ts";

/**
 * The base of every step of a sync. It is built in layers, each in a file of its own that extends the one before: the step's
 * life, requests to the device and the server, describes, records, the change log, tables, the technician, files. A method
 * that needs members of a later layer says so by its type of `this`.
 */
export class SyncStep extends StepAttachmentFiles {}

KLOR.Package("com.tarvonel.client.sync.api").Class("SyncEvent", SyncStep);
