/** The steps that carry files between the device and the org: classes of "com.tarvonel.client.sync.api". */
export * from "./attachments/sync-attachments.ts";
export * from "./attachments/upload-attachments.ts";
