import { KLORModel } from "#toolkit/touch/data";

/** A row in lists of files that other modules make. Its yes or no is the text "true" or "false". */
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
