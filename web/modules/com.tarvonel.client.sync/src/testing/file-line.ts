import { setTimeout as wait } from "node:timers/promises";
import { KLOR } from "#lib/utils";
import type { AbstractClient, Command } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { SyncDevice } from "./sync-device.ts";

const FILES = "/services/data/v60.0/sobjects";

type Parameters = Record<string, string>;

/** Carries files between a test device and the org. The line can break while a file is on its way. */
export class FileLine {
  /**
   * How many exchanges about files there are before the connection breaks or the power fails, and whether the server still gets
   * the last one.
   */
  cut?: { after: number; isAnswerLost: boolean; isPowerGone?: boolean };
  /** What happens while a file is on its way. A file that comes from the server has no content yet. */
  meanwhile?: (content?: string) => Promise<void>;
  /** Ids of the files that were fetched. */
  fetched: string[] = [];

  constructor(private readonly device: SyncDevice) {
    this.connect();
  }

  /** Has to be called again for each page that the device opens. */
  connect(): void {
    const Device = KLOR.getClass("com.tarvonel.client.nativeservice.Client") as unknown as typeof AbstractClient;
    const execute = (command: Command) => {
      const work = this.#workFor(command, Device);
      if (!work) return Device.execute(command);
      const answer = (response: unknown) => command.callback?.handler.call(command.callback.context, response as never);
      work.then(answer, (error: Error) => answer({ success: false, data: error.message, headers: {} }));
    };
    const client = class extends Device {
      static override execute = execute;
    };
    KLOR.Package("com.tarvonel.client.nativeservice").Class("Client", client);
  }

  #workFor(command: Command, Device: typeof AbstractClient): Promise<unknown> | undefined {
    const parameters = command.parameters as Parameters;
    if (command.type === "UPLOAD") return this.device.accompany(this.#upload(parameters)).then(asAnswer);
    if (command.type === "DOWNLOAD") return this.device.accompany(this.#download(parameters)).then(asAnswer);
    if (!isAboutFiles(command)) return undefined;
    // the device sends these itself; without power they are never answered
    return this.#exchange(() => new Promise((handler) => Device.execute({ ...command, callback: { handler } })));
  }

  async #upload({ parentId, file = "", name }: Parameters): Promise<unknown> {
    const content = this.device.files.get(file);
    if (content === undefined) throw new Error("File Not Found");
    const Body = btoa(content);
    await this.meanwhile?.(content);
    const upload = { ParentId: parentId, Name: name, Body };
    return this.#exchange(async () => {
      const { status: StatusCode, body } = await this.device.technician.post(`${FILES}/Attachment`, upload);
      if (StatusCode >= 300) throw new Error(JSON.stringify({ StatusCode, ResponseBody: JSON.stringify(body) }));
      return body;
    });
  }

  #download({ sourceObject, recordId, file }: Parameters): Promise<string> {
    return this.#exchange(async () => {
      await this.meanwhile?.();
      const { status, body } = await this.device.technician.get<string>(`${FILES}/${sourceObject}/${recordId}/Body`);
      if (status !== 200) throw new Error(`${status}`);
      this.device.files.set(`{DownloadDirectory}/${file}`, String(body));
      this.fetched.push(recordId!);
      return "stored";
    });
  }

  async #exchange<Reply>(ask: () => Promise<Reply>): Promise<Reply> {
    if (!this.device.isConnected || this.device.requestsLeft <= 0) throw new Error("No connection");
    if (!this.cut || this.cut.after-- > 0) return ask();
    if (this.cut.isAnswerLost) await ask();
    const { isPowerGone } = this.cut;
    this.cut = undefined;
    if (isPowerGone) this.device.requestsLeft = 0;
    this.device.isConnected = false;
    void wait(50).then(() => {
      this.device.isConnected = true;
    });
    throw new Error("No answer");
  }
}

function asAnswer(data: unknown): object {
  return { success: true, data };
}

/**
 * Whether a request is about files. Before an upload, the device asks which files the server has; after the upload of a
 * document, it asks for the PDF.
 */
function isAboutFiles({ type, parameters }: Command): boolean {
  return type === "HTTP" && /BodyLength|SUBMIT_DOCUMENT|GENERATE_PDF|\.pdf/.test(JSON.stringify(parameters));
}
