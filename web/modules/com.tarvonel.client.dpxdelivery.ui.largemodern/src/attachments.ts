/** The files of a record. */
import { KLOR } from "#lib/utils";
import { FileUtils } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import "./attachments/attachment-list.ts";

export * from "./attachments/attachment-section.ts";

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.attachmentview").Class("Utils", FileUtils);
