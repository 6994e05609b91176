import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ApiVersions } from "#container/api-versions";
import { Database } from "#container/database";
import { recordsOf } from "#container/page/records";
import { KLOR } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import type { Visitor } from "#org/testing/visitor";
import configuration from "../../../../dpxconsole-largemodern-config.json" with { type: "json" };
import { AbstractClient, type Command, type Statement } from "../nativeservice.ts";
import { resetAllJSCaches } from "../utils/cache/memory-cache.ts";
import { DeviceFiles, type FileCommand } from "./device-files.ts";
import { setDeviceClock } from "./own-clock.ts";

export const USERNAME = "tech@demo.example";

/** Only the database, its files and the org are real. Everything else answers at once, so that syncs run fast. */
const answersOf = (UserName: string, uuid: string): Record<string, unknown> => ({
  DEVICEINFO: { "client-type": "mobile", details: { uuid } },
  LOGININFO: { UserName, AppVersion: "1.0.0", TimeZone: "Europe/Berlin", TimeZoneOffSet: "+01:00" },
  LOCALEFORMAT: {
    date: "dd.MM.yyyy",
    time: "HH:mm",
    long_date: "d. MMMM yyyy",
    locale: { value: "en" },
    number_decimal_separator: ".",
    number_group_separator: ",",
  },
});

/** The device below a page: the container's own encrypted database, and a technician signed in at an org. */
export class ContainerDevice {
  static #current: ContainerDevice;

  isConnected = true;
  /** After this many requests the power fails, and nothing reaches the disk or the server any more. */
  requestsLeft = Number.POSITIVE_INFINITY;
  /** The power fails while the org is answering a request whose address or body contains this text. */
  lastWords?: string;
  /** After this many requests, a single one fails. */
  requestsBeforeFailure = Number.POSITIVE_INFINITY;
  /** Commands that contain this text fail. */
  refused?: string;
  readonly files = new DeviceFiles();
  /** What the device says about itself, by type of request. */
  readonly answers: Record<string, unknown>;
  readonly #folder = mkdtempSync(join(tmpdir(), "device-"));
  readonly #versions = new ApiVersions((url) => this.#exchange({ url, method: "GET", headers: {} }));
  #database = this.#openDatabase();
  #requests = 0;
  #underWay = 0;
  /** How many milliseconds the clock is fast. */
  #ahead = 0;

  constructor(
    readonly technician: Visitor,
    username = USERNAME,
    readonly name = "device-1",
  ) {
    this.answers = answersOf(username, name);
  }

  /** Makes the page send its requests here from now on. */
  connect(): void {
    ContainerDevice.#current = this;
    setDeviceClock(this.#ahead);
    for (const name of ["soap-api", "soap-class"] as const) {
      KLOR.getClient().addApplicationParameter(name, configuration["app-config"][name]);
    }
    const client = class extends AbstractClient {
      static override execute = (command: Command) => void ContainerDevice.#current.#execute(command);
    };
    KLOR.Package("com.tarvonel.client.nativeservice").Class("Client", client);
  }

  /** Somebody sets the clock wrong, or right again. */
  setClock(ahead: number): void {
    this.#ahead = ahead;
    setDeviceClock(ahead);
  }

  /** Changes the database as somebody else would, so the page's caches are cleared. */
  run(statement: Sql | string): void {
    resetAllJSCaches();
    this.#database.run([{ text: String(statement) }], true);
  }

  read<Row = Record<string, unknown>>(select: Sql | string): Row[] {
    return this.#database.read(String(select)) as Row[];
  }

  /** The whole database, to put into another device. */
  copy(): Buffer {
    this.#database.run([{ text: "PRAGMA wal_checkpoint(TRUNCATE)" }], true);
    return readFileSync(join(this.#folder, "klor.db"));
  }

  /** Replaces the database by that of another device. */
  takeOver(copy: Buffer): void {
    resetAllJSCaches();
    this.#database.close();
    writeFileSync(join(this.#folder, "klor.db"), copy);
    this.#database = this.#openDatabase();
  }

  /** The page and what it held in memory are gone; the database holds what had reached the disk. */
  restart(): void {
    this.endPage();
    this.#database.close();
    this.#database = this.#openDatabase();
    this.requestsLeft = Number.POSITIVE_INFINITY;
    this.lastWords = undefined;
    this.openPage();
  }

  stop(): void {
    setDeviceClock(0);
    this.endPage();
    this.#database.close();
    rmSync(this.#folder, { recursive: true });
  }

  /**
   * Cuts the power in the middle of something. Waits until the page's unfinished work has come to its end, so that
   * another page can begin.
   */
  async losePower(): Promise<void> {
    this.endPage();
    await this.comeToRest();
  }

  /**
   * Waits until the page has no work under way. All pages of a test share one device, and work of one page must not
   * reach the database of the next.
   */
  async comeToRest(): Promise<void> {
    for (let seen = -1; seen !== this.#requests || this.#underWay > 0; ) {
      seen = this.#requests;
      await new Promise((pass) => setTimeout(pass, 20));
    }
  }

  /** Waits until the page has sent that many more requests, or until `isOver`. */
  async letPass(requests: number, isOver: () => boolean): Promise<void> {
    const end = this.#requests + requests;
    while (this.#requests < end && !isOver()) await new Promise((pass) => setTimeout(pass, 1));
  }

  /** Counts work as under way until it is done. */
  async accompany<Result>(work: Promise<Result>): Promise<Result> {
    this.#underWay++;
    try {
      return await work;
    } finally {
      this.#underWay--;
    }
  }

  openPage(): void {
    this.connect();
  }

  protected endPage(): void {
    this.requestsLeft = 0;
  }

  #openDatabase(): Database {
    return new Database(join(this.#folder, "klor.db"), Buffer.alloc(32, 1), () => {});
  }

  async #execute({ type, parameters = {}, callback }: Command): Promise<void> {
    this.#requests++;
    const answer = (response: object) => {
      this.#underWay++; // code that waits for the answer goes on as soon as it is there
      setImmediate(() => {
        this.#underWay--;
        if (this.requestsLeft <= 0 && ["HTTP", "CONNECTIVITY"].includes(type)) return; // syncs would try again and again
        // a real page is gone without power; in a test it goes on, and must not wait for ever
        const heard = this.requestsLeft > 0 ? response : { success: false, data: "The power is gone" };
        callback?.handler.call(callback.context, { headers: {}, parameters, ...heard });
      });
    };
    if (this.requestsLeft-- <= 0) return answer({});
    if (this.requestsBeforeFailure-- === 0) return answer({ success: false, data: "disk I/O error" });
    if (this.refused && JSON.stringify([type, parameters]).includes(this.refused)) {
      return answer({ success: false, data: "The device is busy" });
    }
    if (type === "SQL") answer(this.#runSql(parameters as Statement));
    else if (type === "FILE") answer(this.#serveFile(parameters as unknown as FileCommand));
    else if (type === "HTTP") {
      const asked = parameters as unknown as HttpParameters;
      const response = await this.accompany(this.#askOrg(asked));
      if (this.lastWords && `${asked.url} ${asked.data}`.includes(this.lastWords)) this.requestsLeft = 0;
      answer(response);
    } else if (type === "CONNECTIVITY") answer({ success: true, data: String(this.isConnected) });
    else answer({ success: true, data: this.answers[type] });
  }

  #runSql({ query, queryArray = [], doRollBack = false, writesBefore }: Statement): object {
    const statements = (queryArray.length > 0 ? queryArray : [query]).map((text) => ({ text: String(text) }));
    try {
      const { records, names } = this.#database.run(statements, doRollBack, writesBefore);
      return { success: true, data: names ? recordsOf(records, names) : records };
    } catch (error) {
      return { success: false, data: (error as Error).message };
    }
  }

  #serveFile(command: FileCommand): object {
    try {
      return { success: true, data: this.files.serve(command) };
    } catch (error) {
      return { success: false, data: (error as Error).message };
    }
  }

  async #askOrg(asked: HttpParameters): Promise<object> {
    if (!this.isConnected) return { success: false, data: "No connection" };
    try {
      const { status, body, date } = await this.#versions.ask(asked.url, (url) => this.#exchange({ ...asked, url }));
      if (status < 300) return { success: true, data: body, status, headers: { ...asked.headers, Date: date } };
      return { success: false, data: JSON.stringify({ ResponseBody: body, StatusCode: status }) };
    } catch (error) {
      return { success: false, data: (error as Error).message };
    }
  }

  async #exchange({
    url,
    method,
    headers,
    data,
  }: HttpParameters): Promise<{ status: number; body: string; date: string }> {
    const isPost = method !== "GET";
    const answer = isPost ? await this.technician.post(url, data, headers) : await this.technician.get(url);
    return { ...answer, body: typeof answer.body === "string" ? answer.body : JSON.stringify(answer.body) };
  }
}

interface HttpParameters {
  url: string;
  method: string;
  headers: Record<string, string>;
  data?: string;
}
