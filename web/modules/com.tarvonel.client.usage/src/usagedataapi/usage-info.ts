import { KLOR, withFallback } from "#lib/utils";
import { ServiceRequestError } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { deleteFrom, insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { UsageData, type UsageRun } from "./usage-data.ts";

export type { UsageRun };

interface Delivery {
  isSuccess: boolean;
  /** The server's answer, or the reason for the failure. */
  data: unknown;
  /** The file in which the report had been waiting. */
  file?: string;
}

const QUEUE = "{QueueDirectory}";
/** The answer of a hotel's network to every request. */
const LOGIN_PAGE = /^\s*<(!doctype\s+)?html/i;

/**
 * Creates one report and sends it to the tools server. If that fails, the container keeps the report until the next one is
 * sent.
 */
export class GetUsageInfo extends UsageData {
  /** The deliveries so far. They run one at a time, since two at once would send the waiting reports twice. */
  static #deliveries: PromiseLike<void> = Promise.resolve();

  readonly __serverURL: string;
  readonly __logger = KLOR.getLoggingService().getLogger("Get-Usage-API");

  constructor(run: UsageRun) {
    super(run);
    this.__serverURL = `${run.toolsServerURL}/resource/clienterror/`;
    this.__run();
  }

  __run(): void {
    const making = this.__getUsageData();
    const delivery = GetUsageInfo.#deliveries.then(async () => this.#deliver(await making));
    GetUsageInfo.#deliveries = delivery.then(undefined, (error) => this.__logger.error(error));
  }

  async #deliver(report: object): Promise<void> {
    const { isSuccess, data } = await this.__postUsageData(report, this.__serverURL);
    if (isSuccess) {
      this.#keepScript(data);
      await this.__resendQueuedData();
    } else if (!(await this.__queueUsageData(report))) {
      return; // keeps the container's log, which is all that is left of this sync
    }
    await this.__clearLogfile();
  }

  async __postUsageData(report: object, url: string, file?: string): Promise<Delivery> {
    this.__logger.info(`Server URL: ${url}`);
    const request = this.__nativeService.createHTTPRequest();
    const headers = { From: "TarvonelNow" };
    try {
      const { data } = await request.execute({ url, method: "POST", headers, data: report, isNonSalesforceUrl: true });
      if (LOGIN_PAGE.test(String(data))) throw new Error("A foreign network has answered");
      this.__logger.info(file ? `File (${file}) uploaded successfully` : "Data uploaded successfully");
      return { isSuccess: true, data, file };
    } catch (error) {
      const data = reasonOf(error);
      this.__logger.error(`Failed to upload data - ${data}`);
      return { isSuccess: false, data, file };
    }
  }

  /** Stores the script that the server may send for people to run. It is never run here. */
  #keepScript(answer: unknown): void {
    const { script, version } = (answer ?? {}) as { script?: unknown; version?: unknown };
    if (typeof script !== "string" || typeof version !== "string" || !script || !version) return;
    void this.__writeToSFUsageData("USAGE_SCRIPT_DATA", script);
    void this.__writeToSFUsageData("USAGE_SCRIPT_VERSION", version);
  }

  async __writeToSFUsageData(key: string, value: string): Promise<void> {
    await this.__executeQuery(deleteFrom("SFUsageData", { key }));
    if (value) await this.__executeQuery(insertInto("SFUsageData", { key, value }));
  }

  /** Sends the waiting reports one after the other, so that the technician's own requests aren't held up. */
  async __resendQueuedData(): Promise<void> {
    const files = await this.__getQueuedFiles();
    if (files.length === 0) this.__logger.info("Queue has nothing to post into the server.");
    for (const file of files) {
      const data = await this.__readFile(file);
      if (!data) continue;
      const { isSuccess } = await this.__postUsageData(data, this.__serverURL, file);
      if (isSuccess) await this.__deleteQueuedFiles(file);
    }
  }

  async __getQueuedFiles(): Promise<string[]> {
    const { data } = await this.#useFile({ operation: "LIST", file: QUEUE });
    return KLOR.toObject<{ FileList?: string[] } | undefined>(data)?.FileList ?? [];
  }

  /** A waiting report, or undefined if it can't be read. */
  async __readFile(file: string): Promise<object | undefined> {
    const { isSuccess, data } = await this.#useFile({ operation: "READ", file });
    const report = isSuccess ? KLOR.toObject<unknown>(data) : undefined;
    return typeof report === "object" && report ? report : undefined;
  }

  async __deleteQueuedFiles(file: string): Promise<void> {
    const { isSuccess, data } = await this.#useFile({ operation: "DELETE", file });
    this.#tell(isSuccess, `File Name: ${file}, Status: ${data}`);
  }

  /** Returns whether the container has accepted the report. */
  async __queueUsageData(report: object): Promise<boolean> {
    const { isSuccess, data } = await this.#useFile({
      operation: "QUEUEUSAGEDATA",
      data: JSON.stringify(report),
      file: "",
    });
    this.#tell(isSuccess, data);
    return isSuccess;
  }

  async __clearLogfile(): Promise<void> {
    const { isSuccess, data } = await this.#useFile({ operation: "CLEARSHAREDFILE", file: this.consoleLog });
    this.#tell(isSuccess, data);
  }

  async #useFile(call: FileCall): Promise<Delivery> {
    const using = this.__nativeService.createFileRequest().execute(call);
    return withFallback(
      using.then(({ data }): Delivery => ({ isSuccess: true, data })),
      (error): Delivery => ({ isSuccess: false, data: reasonOf(error) }),
    );
  }

  #tell(isSuccess: boolean, what: unknown): void {
    if (isSuccess) this.__logger.info(what);
    else this.__logger.error(what);
  }
}

type FileCall = Parameters<ReturnType<UsageData["__nativeService"]["createFileRequest"]>["execute"]>[0];

function reasonOf(error: unknown): unknown {
  return error instanceof ServiceRequestError ? error.response.data : error;
}

KLOR.Package("com.tarvonel.client.usage.usagedataapi").Class("GetUsageInfo", GetUsageInfo);
