import { KLORModel } from "#toolkit/shared/data";

/** A row for other modules' own lists of files. Booleans are the texts "true" and "false". */
export class AttachmentModel extends KLORModel {
  static override readonly fields = [
    ...["Id", "author", "connected", "file", "last_modified", "name", "size", "type"].map((name) => ({ name })),
    ...["downloaded", "isImage", "isVideo", "isSelectMode", "isSelected"].map((name) => ({
      name,
      defaultValue: "false",
    })),
    { name: "allowSelect", defaultValue: "true" },
    { name: "status", defaultValue: "" },
    { name: "realPath", defaultValue: "" },
  ];
}
