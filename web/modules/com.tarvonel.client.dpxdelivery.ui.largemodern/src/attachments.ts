/** The files of a record. */
import "./attachments/attachment-list.ts";
import "./attachments/selection-bar.ts";

export * from "./attachments/attachment-section.ts";
