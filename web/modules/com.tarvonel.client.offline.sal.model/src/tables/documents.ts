import { flag, key, nullable, oneOf, table, text } from "./table.ts";

const submitted = nullable(oneOf("true"));

/** Files of records, finished documents and documentation about products. */
export const documentTables = {
  /** One row per file known to the device. */
  SFAttachments: table(
    "device",
    {
      Id: key,
      /** A record, or the document template whose text is in the file. */
      parent_id: text,
      created_by_id: text,
      /** With its extension, which tells images, videos and documents apart. */
      name: text,
      description: text,
      content_type: text,
      /** Bytes. */
      content_length: text,
      last_modified_date: text,
      /** Begins with "{DownloadDirectory}/" or "{UploadDirectory}/". */
      file_path: text,
      /** "true" when the file is on the device. */
      downloaded: flag,
    },
    { indexes: ["parent_id"] },
  ),

  /** Documents finished on the device for the server to store. `submitted` is NULL until it has them. */
  QuillsheetHTML: table("device", {
    Id: key,
    /** The HTML file in "{UploadDirectory}". */
    name: text,
    process_id: text,
    record_id: text,
    submitted,
  }),

  QuillsheetSignature: table("device", {
    Id: key,
    /** The PNG file. */
    name: text,
    /** `name` of the finished document; NULL while it is a draft. */
    html_name: nullable(text),
    process_id: text,
    record_id: text,
    unique_id: text,
    submitted,
  }),

  /** Documents and manuals of products. */
  Product_Troubleshoot_Documents: table("device", {
    Id: key,
    Name: text,
    Description: text,
    Keywords: text,
    Type: text,
    BodyLength: text,
    attType: oneOf("Document", "Attachment"),
    attUrl: text,
    docType: oneOf("TROUBLESHOOTING_DOCUMENT", "TROUBLESHOOTING_PRODUCT_MANUAL"),
    /** "true" if the file is only on the server. */
    online: flag,
    parentId: text,
  }),

  /** The feed of a record as it was last read. */
  SFChatterFeedInfo: table("device", { Id: key, feedJSON: text }),
};
