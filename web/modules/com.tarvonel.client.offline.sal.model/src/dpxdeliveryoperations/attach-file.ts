/*
 * Attaches a picked file to a record in a fixed order: the device copies the choice to the upload
 * folder, the copy's size is checked, the attachment is stored, and then the change is announced.
 * A failure after picking deletes the copy and goes on to the caller, so nothing is announced.
 */
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { Facade, File } from "../nativeservice.ts";
import { addFile, timeForId } from "../utils/new-files.ts";
import { storeAttachment } from "../utils/store-attachment.ts";
import { announceChangedFiles } from "./announce-changed-files.ts";

/**
 * The name is what a refusal reports, the bytes are what is compared: 25 × 1024 × 1024 =
 * 26,214,400. Change both together.
 */
const SIZE_LIMIT = { name: "25MB", bytes: 26_214_400 };
/** How devices call it when the technician leaves the choice. */
const NOTHING_CHOSEN = "No file was chosen";

interface PickedFile {
  OriginalFileName: string;
  /** The copy in the folder for uploads. */
  FilePath: string;
}

/** Lets the technician pick a file, and keeps a copy of it with the record until the next sync takes it to the server. */
export class AttachFile extends Operation<"DPXDELIVERY.ATTACH_FILE"> {
  protected override async perform({ recordId }: Ask<"DPXDELIVERY.ATTACH_FILE">): Promise<false> {
    if (!recordId) throw new Error("A file needs a record that it belongs to");
    await addFile(async () => {
      for (const file of await pickFiles()) await attach(file, recordId);
    });
    announceChangedFiles(recordId);
    return false;
  }
}

async function pickFiles(): Promise<PickedFile[]> {
  const choice = { operation: "SELECT", multiSelect: false, targetPath: "{UploadDirectory}" } as const;
  try {
    return (await Facade.createFileRequest().execute(choice)).data;
  } catch (reason) {
    // Cancelling is no error: the empty list means that nothing is attached, and the operation
    // still ends normally.
    if (String(reason).includes(NOTHING_CHOSEN)) return [];
    throw reason;
  }
}

async function attach({ FilePath: file, OriginalFileName: name }: PickedFile, recordId: string): Promise<void> {
  try {
    // The size is awaited before storeAttachment is called, so a file that is too large never
    // reaches it.
    await storeAttachment({ Id: `attach_local_${timeForId()}`, recordId, name, file, size: await sizeOf(file) });
  } catch (reason) {
    await new File(file).deleteFile();
    throw reason;
  }
}

async function sizeOf(file: string): Promise<number> {
  const { data: fileInfo } = await Facade.createFileRequest().execute({ operation: "INFO", file });
  if (fileInfo.FileSizeInBytes <= SIZE_LIMIT.bytes) return fileInfo.FileSizeInBytes;
  // A plain object and not an Error, so that the caller can tell this case by its flag and name
  // the limit.
  throw { fileInfo, fileSizeExceeded: true, fileSizeLimitName: SIZE_LIMIT.name };
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("AttachFile", AttachFile);
