import { withFallback } from "#lib/utils";
import { Facade } from "../../nativeservice.ts";
import { Attachments, type CopiedFile } from "./attachments.ts";

/** Copies a document that the device has made to the folder from which the next sync takes it. */
export async function copyReport(report: string): Promise<{ file: string; size?: number }> {
  const copying = new Promise<CopiedFile>((resolve) => Attachments.copyAttachmentIntoDownloads(report, resolve));
  Attachments.copyAttachmentIntoUploads(report, () => {});
  const { success, targetPath, targetFileName } = await copying;
  if (!success) throw new Error(`${report} could not be copied`);
  const file = `${targetPath}/${targetFileName}`;
  const info = Facade.createFileRequest().execute({ operation: "INFO", file });
  const size = withFallback(
    info.then(({ data }) => data.FileSizeInBytes),
    () => undefined, // the document is worth keeping even without its size
  );
  return { file, size: await size };
}
