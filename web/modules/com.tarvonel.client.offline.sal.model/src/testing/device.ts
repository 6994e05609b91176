import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import "#lib/framework";
import { Database } from "#container/database";
import { AbstractApplication } from "#lib/api";
import { KLOR } from "#lib/utils";
import { SQLSchema } from "#modules/com.tarvonel.client.sync/src/sqlschema";
import { AbstractClient, type Command } from "../nativeservice.ts";
import { findTable, type TableName } from "../tables.ts";
import { SetupTableIdPrefixExtension, SetupTableInDBExtension } from "../utils/meta-data/object-maps.ts";
import { insertInto, type Values } from "../utils/statements.ts";
import type { UserInfo } from "../utils.ts";

/** Objects of every device, by key prefix. */
const OBJECTS = {
  "001": "Account",
  "003": "Contact",
  a0W: "ZAVAZ__Service_Order__c",
  a0L: "ZAVAZ__Service_Order_Line__c",
};

/**
 * A device for tests that need no web view: the container's own encrypted database, reached by the application's own
 * requests. It knows the technician "Ann" and the objects above.
 */
export class TestDevice {
  /** What a running sync would change. */
  isSyncRunning = false;
  /** After so many requests the power goes, and nothing reaches the disk any more. */
  requestsLeft = Number.POSITIVE_INFINITY;
  readonly #folder = mkdtempSync(join(tmpdir(), "device-"));
  #database = this.#open();

  static async start(): Promise<TestDevice> {
    KLOR.OrgNamespace = "ZAVAZ";
    KLOR.getLoggingService().setTargetSettings({});
    const device = new TestDevice();
    const client = class extends AbstractClient {
      static override execute = (command: Command) => device.#execute(command);
    };
    KLOR.Package("com.tarvonel.client.nativeservice").Class("Client", client);
    AbstractApplication.currentApp = Object.assign(new AbstractApplication(), {
      getUserInfo: (): UserInfo => ({ UserId: "005000000000001AAA", UserName: "Ann" }),
      getSyncImpl: () => ({ isSuccessiveSyncEnabled: () => device.isSyncRunning }),
    });
    const describes = Object.entries(OBJECTS).map(([prefix, name]) => describeOf(name, prefix));
    for (const describe of describes) SQLSchema.addSObjectSchema(describe);
    for (const table of Object.keys(SQLSchema.tables)) device.run(SQLSchema.getCreateQuery(table));
    device.fill(
      "SFObjectDescribe",
      describes.map((describe) => ({
        object_name: describe.name,
        object_describe: JSON.stringify(describe),
        key_prefix: describe.keyPrefix,
        label: describe.label,
      })),
    );
    await device.readMetadata();
    return device;
  }

  /** As the framework does when it loads. */
  async readMetadata(): Promise<void> {
    await new SetupTableInDBExtension().perform();
    await new SetupTableIdPrefixExtension().perform();
  }

  run(statement: string): void {
    this.#database.run([{ text: statement }], true);
  }

  read<Row = Record<string, unknown>>(select: string): Row[] {
    return this.#database.read(select) as Row[];
  }

  fill<Table extends TableName>(table: Table, rows: Values<Table>[]): void {
    for (const row of rows) this.run(insertInto(table, row));
  }

  /** What the last power cut has left. */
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

  #execute({ parameters = {}, callback }: Command): void {
    const { query, queryArray, doRollBack } = parameters as {
      query?: string;
      queryArray: string[];
      doRollBack: boolean;
    };
    const statements = (queryArray.length > 0 ? queryArray : [query ?? ""]).map((text) => ({ text }));
    const answer = (success: boolean, data: string) => {
      setImmediate(() => callback?.handler.call(callback.context, { success, data, parameters }));
    };
    if (this.requestsLeft-- <= 0) return void answer(false, "The power is gone");
    try {
      answer(true, this.#database.run(statements, doRollBack).records);
    } catch (error) {
      answer(false, (error as Error).message);
    }
  }
}

/** What the server would say of an object that the catalogue knows. */
function describeOf(name: string, keyPrefix: string) {
  const fields = Object.entries(findTable(name)!.columns).map(([field, { sftype = "id", referenceTo = [] }]) => ({
    name: field,
    label: field,
    type: sftype,
    referenceTo,
    relationshipName: sftype === "reference" ? field.replace(/Id$/, "").replace(/__c$/, "__r") : null,
    nameField: field === "Name",
  }));
  const recordTypeInfos = [{ recordTypeId: "012000000000000AAA", name: "Master", defaultRecordTypeMapping: true }];
  return { name, label: name, keyPrefix, fields, recordTypeInfos };
}
