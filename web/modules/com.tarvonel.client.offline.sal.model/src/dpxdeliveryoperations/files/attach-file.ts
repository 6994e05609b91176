import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { Facade, File } from "../../nativeservice.ts";
import { isStored } from "../../utils/data/reading/read-record.ts";
import { addFile, timeForId } from "../../utils/files/new-files.ts";
import { storeAttachment } from "../../utils/files/store-attachment.ts";
import { announceChangedFiles } from "./announce-changed-files.ts";
import { deleteFilesOfUnsaved } from "./delete-attachments.ts";

/** The device's message when the technician picks no file. */
const NOTHING_CHOSEN = "No file was chosen";

interface PickedFile {
  OriginalFileName: string;
  /** The copy in the folder for uploads. */
  FilePath: string;
}

interface FileTooLarge<Info> {
  fileInfo: Info;
  fileSizeExceeded: true;
  fileSizeLimitName: string;
}

/** Lets the technician pick a file, and keeps a copy of it with the record until the next sync takes it to the server. */
export class AttachFile extends Operation<"DPXDELIVERY.ATTACH_FILE"> {
  fileSizeLimitName = "25MB";
  fileSizeLimitBytes = 26_214_400;

  protected override async perform({ recordId }: Ask<"DPXDELIVERY.ATTACH_FILE">): Promise<false> {
    if (!recordId) throw new Error("A file needs a record that it belongs to");
    const wasStored = await isStored(recordId);
    await addFile(async () => {
      for (const file of await pickFiles()) await this.#attach(file, recordId);
    });
    if (wasStored) await deleteFilesOfUnsaved(recordId); // the technician may have given up the record meanwhile
    announceChangedFiles(recordId);
    return false;
  }

  async #attach({ FilePath: file, OriginalFileName: name }: PickedFile, recordId: string): Promise<void> {
    try {
      const { data: fileInfo } = await Facade.createFileRequest().execute({ operation: "INFO", file });
      const failure = this.validateFileInfo(fileInfo);
      if (failure) throw failure;
      const size = fileInfo.FileSizeInBytes;
      await storeAttachment({ Id: `attach_local_${timeForId()}`, recordId, name, file, size });
    } catch (reason) {
      await new File(file).deleteFile();
      throw reason;
    }
  }

  /** Returns why a file can't be added, or nothing if it can. */
  validateFileInfo<Info extends { FileSizeInBytes: number }>(fileInfo: Info): FileTooLarge<Info> | undefined {
    if (fileInfo.FileSizeInBytes <= this.fileSizeLimitBytes) return undefined;
    return { fileInfo, fileSizeExceeded: true, fileSizeLimitName: this.fileSizeLimitName };
  }
}

async function pickFiles(): Promise<PickedFile[]> {
  const choice = { operation: "SELECT", multiSelect: false, targetPath: "{UploadDirectory}" } as const;
  try {
    return (await Facade.createFileRequest().execute(choice)).data;
  } catch (reason) {
    if (String(reason).includes(NOTHING_CHOSEN)) return [];
    throw reason;
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("AttachFile", AttachFile);
