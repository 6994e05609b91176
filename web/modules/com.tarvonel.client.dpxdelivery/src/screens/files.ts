/** The files of a record, as screens of tablets and phones show them. */
export * from "./files/attachment.ts";
export * from "./files/attachment-model.ts";
export * from "./files/count-files.ts";
export * from "./files/file-names.ts";
export * from "./files/file-store.ts";
export * from "./files/file-utils.ts";
export * from "./files/picture.ts";
export * from "./files/record-files.ts";
export * from "./files/selection-bar.ts";
