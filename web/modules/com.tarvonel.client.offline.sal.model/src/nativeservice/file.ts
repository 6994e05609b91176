import { BaseObject } from "#lib/api";
import { Deferred, isTrue, KLOR, type Outcome } from "#lib/utils";
import { Facade } from "./facade.ts";
import type { FileCall, FileInfo } from "./file-request.ts";
import type { ServiceRequestError } from "./service-response.ts";

/** Takes the success flag, and the data or the reason for the failure. */
export type FileCallback<Data = unknown> = (success: boolean, data: Data) => void;

/** What `info` tells about a file. */
export interface FileRecord {
  size: number;
  path: string;
  filePath: string;
  readonly: boolean;
  createdDate: string;
  modifiedDate: string;
  fileExtension: string;
}

interface Task {
  call: FileCall;
  outcome: Deferred<boolean>;
}

/**
 * One file or folder of the device, by its path. Its operations run one after the other. Every outcome resolves with the
 * success flag and the data, even after a failure; only that of `info` is rejected.
 */
export class File extends BaseObject {
  readonly #request = Facade.createFileRequest();
  #path: string;
  /** The first task is the one under way. */
  #tasks: Task[] = [];
  #isBusy = false;

  constructor(path: string) {
    super();
    this.#path = path;
  }

  getPath(): string {
    return this.#path;
  }

  getName(): string {
    return this.#path.replace(/^.*[\\/]/s, "");
  }

  getParentFolder(): File {
    return new File(this.#path.replace(/[\\/][^\\/]*$/, ""));
  }

  read(callback?: FileCallback<string>): Outcome<boolean> {
    return this.#ask({ operation: "READ", file: this.#path }, callback as FileCallback);
  }

  /** An empty file counts as missing. */
  exists(callback?: FileCallback<boolean>): Outcome<boolean> {
    const outcome = outcomeFor(callback as FileCallback);
    this.read().done((isRead, text) => outcome.resolve(true, isRead && text !== ""));
    return outcome.promise();
  }

  /** Writes UTF-8, which `read` and `append` expect, too. */
  write(data: string, callback?: FileCallback): Outcome<boolean> {
    return this.#ask({ operation: "WRITE", file: this.#path, data, isQuillsheet: true }, callback);
  }

  append(data: string, callback?: FileCallback): Outcome<boolean> {
    return this.#ask({ operation: "APPEND", file: this.#path, data }, callback);
  }

  deleteFile(callback?: FileCallback): Outcome<boolean> {
    return this.#ask({ operation: "DELETE", file: this.#path }, callback);
  }

  /** Opens the file in the device's viewer for its type. */
  execute(callback?: FileCallback): Outcome<boolean> {
    return this.#ask({ operation: "EXECUTE", file: this.#path.replaceAll("/", "\\") }, callback);
  }

  copy(destination: string | File, callback?: FileCallback): Outcome<boolean> {
    const target = fileAt(destination);
    const targetPath = target.getParentFolder().getPath();
    return this.#ask({ operation: "COPY", file: this.#path, targetPath, targetFile: target.getName() }, callback);
  }

  move(destination: string | File, callback?: FileCallback): Outcome<boolean> {
    const outcome = outcomeFor(callback);
    const target = fileAt(destination);
    const removeSource = () =>
      this.deleteFile().done((isDeleted) => {
        this.#path = target.getPath();
        outcome.resolve(isDeleted);
      });
    this.copy(target).done((isCopied) => {
      if (!isCopied) return outcome.resolve(false, "");
      const name = this.getName();
      if (target.getName() && target.getName() !== name) return removeSource();
      // the target may be the file's own folder by another name: then there is no copy, and the file must stay
      const copy = new File(`${target.getParentFolder().getPath()}/${name}`);
      return Promise.all([this.#findPlace(), copy.#findPlace()]).then(
        ([source, place]) => (source === place ? outcome.resolve(true, "") : removeSource()),
        (reason) => outcome.resolve(false, reason),
      );
    });
    return outcome.promise();
  }

  info(callback?: FileCallback<FileRecord>): Outcome<boolean> {
    const outcome = outcomeFor(callback as FileCallback);
    this.#ask({ operation: "INFO", file: this.#path }).done((isKnown, data) => {
      if (isKnown) outcome.resolve(true, recordOf(data as FileInfo));
      else outcome.reject(data);
    });
    return outcome.promise();
  }

  /** Drops all tasks. The device still finishes the one that it has begun. */
  cancel(): void {
    const canceled = this.#tasks;
    this.#tasks = [];
    for (const task of canceled) settle(task, false, "Canceled by cancelRequest Call");
  }

  /** Asks the device for its own path of the file, since a file may be named in several ways. */
  #findPlace(): Promise<string> {
    return new Promise((resolve, reject) => {
      this.info((_, { path }) => resolve(path)).fail(reject);
    });
  }

  #ask(call: FileCall, callback?: FileCallback): Outcome<boolean> {
    const outcome = outcomeFor(callback);
    this.#tasks.push({ call, outcome });
    this.#sendNext();
    return outcome.promise();
  }

  #sendNext(): void {
    const task = this.#tasks[0];
    if (!task || this.#isBusy) return;
    this.#isBusy = true;
    const { operation } = task.call;
    logger().info(`FILE OP:${operation} ON ${this.#path}`);
    this.#request
      .execute(task.call)
      .done(({ data }) => this.#finish(task, true, data))
      .fail(({ response: { data } }: ServiceRequestError) => {
        logger().error(`File Error Op=${operation} returned ${data} for ${this.#path}`);
        this.#finish(task, false, data);
      });
  }

  #finish(task: Task, success: boolean, data: unknown): void {
    if (this.#tasks[0] === task) this.#tasks.shift();
    settle(task, success, data);
    this.#isBusy = false;
    this.#sendNext();
  }
}

function fileAt(place: string | File): File {
  return typeof place === "string" ? new File(place) : place;
}

function outcomeFor(callback?: FileCallback): Deferred<boolean> {
  const outcome = new Deferred<boolean>();
  return callback ? outcome.done(callback) : outcome;
}

/** A callback that fails must not keep the later tasks waiting. */
function settle({ outcome }: Task, success: boolean, data: unknown): void {
  try {
    outcome.resolve(success, data);
  } catch (error) {
    console.error(error);
  }
}

function recordOf(info: FileInfo): FileRecord {
  return {
    size: info.FileSizeInBytes,
    path: info.FilePath,
    readonly: isTrue(info.IsReadOnly),
    createdDate: info.CreatedDateTime,
    modifiedDate: info.LastModifiedDateTime,
    fileExtension: info.FileExtension,
    filePath: info.FilePath,
  };
}

function logger() {
  return KLOR.getLoggingService().getLogger("com.tarvonel.client.offline.sal.model.nativeservice.File");
}

KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice").Class("File", File);
