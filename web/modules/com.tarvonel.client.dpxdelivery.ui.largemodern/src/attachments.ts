/** The files of a record. */
import "./attachments/attachment-list.ts";

export * from "./attachments/attachment-section.ts";
