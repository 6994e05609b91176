import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Sql } from "#lib/utils/sql";
import "#lib/framework";
import { Database } from "#container/database";
import { recordsOf } from "#container/page/records";
import { AbstractApplication } from "#lib/api";
import { KLOR } from "#lib/utils";
import { AbstractClient, type Command, type Statement } from "../nativeservice.ts";
import type { TableName } from "../tables.ts";
import { resetAllJSCaches } from "../utils/cache/memory-cache.ts";
import { SetupTableIdPrefixExtension, SetupTableInDBExtension } from "../utils/meta-data/object-maps.ts";
import { insertInto, type Values } from "../utils/statements.ts";
import type { UserInfo } from "../utils.ts";
import { DeviceFiles } from "./device-files.ts";
import { emptyDevice } from "./empty-device.ts";

/**
 * A device for tests that need no web view: the container's own encrypted database and a few files, reached by the
 * application's own requests. The technician is called Ann.
 */
export class TestDevice {
  isSyncRunning = false;
  /** How often a save has asked for an upload. */
  uploadsAsked = 0;
  /** After this many requests the power fails, and nothing reaches the disk any more. */
  requestsLeft = Number.POSITIVE_INFINITY;
  /** After this many requests, a single one fails. */
  requestsBeforeFailure = Number.POSITIVE_INFINITY;
  /** Commands that contain this text fail. */
  refused?: string;
  readonly files = new DeviceFiles();
  readonly #folder = mkdtempSync(join(tmpdir(), "device-"));
  #database = this.#open();

  static async start(): Promise<TestDevice> {
    KLOR.getLoggingService().setTargetSettings({});
    const device = new TestDevice();
    const client = class extends AbstractClient {
      static override execute = (command: Command) => device.#execute(command);
    };
    KLOR.Package("com.tarvonel.client.nativeservice").Class("Client", client);
    AbstractApplication.currentApp = Object.assign(new AbstractApplication(), {
      getUserInfo: (): UserInfo => ({ UserId: "005000000000001AAA", UserName: "Ann" }),
      getSyncImpl: () => ({
        isSuccessiveSyncEnabled: () => device.isSyncRunning,
        performAggressiveSync: () => void device.uploadsAsked++,
      }),
    });
    for (const statement of emptyDevice()) device.run(statement);
    await device.readMetadata();
    return device;
  }

  /** Reads the metadata, as the framework does when it loads. */
  async readMetadata(): Promise<void> {
    await new SetupTableInDBExtension().perform();
    await new SetupTableIdPrefixExtension().perform();
  }

  /** Changes the database as a sync would, so the page's caches are cleared. */
  run(statement: Sql | string): void {
    resetAllJSCaches();
    this.#database.run([{ text: String(statement) }], true);
  }

  read<Row = Record<string, unknown>>(select: Sql | string): Row[] {
    return this.#database.read(String(select)) as Row[];
  }

  fill<Table extends TableName>(table: Table, rows: Values<Table>[]): void {
    for (const row of rows) this.run(insertInto(table, row));
  }

  /** Opens what the last power cut has left of the database. */
  restart(): void {
    this.#database.close();
    this.#database = this.#open();
    this.requestsLeft = Number.POSITIVE_INFINITY;
  }

  stop(): void {
    this.#database.close();
    rmSync(this.#folder, { recursive: true });
  }

  #open(): Database {
    return new Database(join(this.#folder, "klor.db"), Buffer.alloc(32, 1), () => {});
  }

  #execute({ type, parameters = {}, callback }: Command): void {
    const answer = (success: boolean, data: unknown) => {
      setImmediate(() => callback?.handler.call(callback.context, { success, data, parameters }));
    };
    if (this.requestsLeft-- <= 0) return void answer(false, "The power is gone");
    if (this.requestsBeforeFailure-- === 0) return void answer(false, "disk I/O error");
    if (this.refused && JSON.stringify(parameters).includes(this.refused)) return void answer(false, "disk I/O error");
    try {
      answer(true, this.#carryOut(type, parameters));
    } catch (error) {
      answer(false, (error as Error).message);
    }
  }

  #carryOut(type: Command["type"], parameters: object): unknown {
    if (type === "FILE") return this.files.serve(parameters as never);
    if (type === "GENERATEPDF") return this.files.print(parameters as never);
    return this.#runSql(parameters as never);
  }

  #runSql({ query, queryArray = [], doRollBack = false, writesBefore }: Statement) {
    const statements = (queryArray.length > 0 ? queryArray : [query]).map((text) => ({ text: String(text) }));
    const { records, names } = this.#database.run(statements, doRollBack, writesBefore);
    return names ? recordsOf(records, names) : records;
  }
}
