import { KLOR, type Outcome } from "#lib/utils";
import type { Command } from "./abstract-client.ts";
import { ServiceRequest } from "./service-request.ts";
import type { ServiceResponse } from "./service-response.ts";

/**
 * The operations on the device's files: the parameters of each, and the `data` of its answer. A path begins with the
 * token of its folder, such as "{DownloadDirectory}/".
 */
export interface FileOperations {
  READ: Operation<{ file: string }, string>;
  /** With `isQuillsheet`, text is written as UTF-8; without it, only the low eight bits of each character are kept. */
  WRITE: Operation<{ file: string; data: string; isBase64Encoded?: boolean; isQuillsheet?: boolean }>;
  APPEND: Operation<{ file: string; data: string }>;
  COPY: Operation<{ file: string; targetPath?: string; targetFile?: string }>;
  DELETE: Operation<{ file: string }>;
  /** Opens the file in the device's viewer for its type. */
  EXECUTE: Operation<{ file: string }>;
  INFO: Operation<{ file: string }, FileInfo>;
  /** Lets the technician choose files and copies them to the target. */
  SELECT: Operation<{ multiSelect?: boolean; targetPath?: string }, { OriginalFileName: string; FilePath: string }[]>;
  /** For a folder token alone, `data` is the JSON text of {FileList}. */
  LIST: Operation<{ file: string }, string>;
  /** These three are for a laptop's own log and its usage reports. */
  READOPENFILE: Operation<{ file: string }, string>;
  CLEARSHAREDFILE: Operation<{ file: string }>;
  QUEUEUSAGEDATA: Operation<{ file: string; data: string }>;
}

interface Operation<Asked, Data = string> {
  asked: Asked;
  data: Data;
}

export interface FileInfo {
  /** The address from which the page can load the file. */
  FilePath: string;
  FileSizeInBytes: number;
  IsReadOnly: string;
  CreatedDateTime: string;
  LastModifiedDateTime: string;
  FileExtension: string;
}

const OPERATIONS: string[] = [
  "READ",
  "WRITE",
  "APPEND",
  "COPY",
  "DELETE",
  "EXECUTE",
  "INFO",
  "SELECT",
  "LIST",
  "READOPENFILE",
  "CLEARSHAREDFILE",
  "QUEUEUSAGEDATA",
] satisfies (keyof FileOperations)[];

export type FileCall<Name extends keyof FileOperations = keyof FileOperations> = {
  operation: Name;
} & FileOperations[Name]["asked"];

export class FileRequest extends ServiceRequest<FileCall, { data: unknown }> {
  override execute<Name extends keyof FileOperations>(
    call: FileCall<Name>,
  ): Outcome<ServiceResponse & { data: FileOperations[Name]["data"] }> {
    return super.execute(call) as Outcome<ServiceResponse & { data: FileOperations[Name]["data"] }>;
  }

  override _commandFor(call: FileCall): Command {
    if (call.operation && !OPERATIONS.includes(call.operation.toUpperCase())) {
      throw new Error(`File operation not supported: ${call.operation}`);
    }
    return { type: "FILE", parameters: call };
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice").Class("FileRequest", FileRequest);
