/** The files of a record. */
import { KLOR } from "#lib/utils";
import { AttachmentModel, FileUtils } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { define } from "#toolkit/toolkit";
import "./attachments/attachment-list.ts";

export * from "./attachments/attachment-section.ts";

/**
 * The second argument of define is the short name for use as an xtype; the model gets none, so it
 * is known by its full name only.
 */
const attachmentview = "com.tarvonel.client.dpxdelivery.ui.largemodern.attachmentview";
KLOR.Package(attachmentview).Class("Utils", FileUtils);
define(`${attachmentview}.AttachmentModel`, undefined, AttachmentModel);
