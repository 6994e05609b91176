import { getOpenRecordRemoteIds } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { DayBook } from "#modules/com.tarvonel.client.sync/src/testing/day-book";
import type { Texts } from "#modules/com.tarvonel.client.sync/src/testing/last-typed";
import { type StoredRecord, StoredRecords, textOf, withAnswers } from "./stored-records.ts";
import type { Technician } from "./technician.ts";

const ORDER = "ZAVAZ__Service_Order__c";

/** The tables that are empty once all changes have reached the org. */
const LOGS = ["ClientSyncLog", "ClientSuccSyncLog", "ClientSyncConflict", "ClientWriteIntent"];

/** A technician's device on a simulated day. The book records what happens, and gives records names that never change. */
export class BookedDevice {
  constructor(
    protected readonly book: DayBook,
    readonly technician: Technician,
    /** The objects whose records the technician can edit. */
    readonly objects: string[],
  ) {}

  report(faults: string[]): void {
    this.book.report(faults.map((fault) => `${this.technician.device.name}: ${fault}`));
  }

  note(...lines: string[]): void {
    const time = new Date().toISOString().slice(14, 23);
    this.book.diary.push(...lines.map((line) => `${time} ${this.technician.device.name}: ${line}`));
  }

  /** Notes the changes that are waiting for the next sync. */
  noteWaiting(): void {
    for (const table of LOGS) {
      const rows = this.technician.device.read(`SELECT * FROM ${table}`);
      this.note(...rows.map((row) => `  ${table}: ${JSON.stringify(row).slice(0, 500)}`));
    }
  }

  read(): StoredRecords {
    return new StoredRecords(this.technician.device, this.objects, this.nameOf);
  }

  readonly textOf = (value: unknown): string => this.nameOf(textOf(value));

  /** A record's name, which never changes: the first id that the record had. */
  readonly nameOf = (id: string): string => {
    this.book.learn(getOpenRecordRemoteIds());
    return this.book.nameOf(id);
  };

  /** Whether changes are waiting to be sent to the org. */
  get isWaiting(): boolean {
    return this.#fullLogs.length > 0;
  }

  get #fullLogs(): string[] {
    return LOGS.filter((table) => this.technician.device.read(`SELECT * FROM ${table}`).length > 0);
  }

  /** Checks that the device has the same data as the org. */
  check(org: ReadonlyMap<string, Texts>): void {
    const outOfSight = new Set([...this.book.outOfSight].map(this.nameOf));
    this.report([
      ...[...this.read()].flatMap(([name, row]) => {
        const record = org.get(name);
        const owners = [row.Id, row[ORDER], row["ZAVAZ__What_Id__c"], row["ZAVAZ__WhatId__c"]];
        if (owners.some((id) => outOfSight.has(this.textOf(id)))) return [];
        if (!record) return `${name} is on the device only`;
        return Object.keys(record)
          .filter((field) => record[field] !== this.textOf(row[field]) && !isShortened(record[field], row[field]))
          .map((field) => `${name} ${field}: "${row[field]}" is here, "${record[field]}" at the org`);
      }),
      ...this.#fullLogs.map((table) => `${table} is not empty`),
    ]);
  }

  /** The org's records, by name. */
  async readOrg(): Promise<Map<string, Texts>> {
    const { device } = this.technician;
    const records = new Map<string, Texts>();
    for (const object of this.objects) {
      const columns = device
        .read<{ name: string }>(`SELECT name FROM pragma_table_info('${object}')`)
        .map(({ name }) => name);
      for (const record of await this.technician.askOrg(`SELECT ${columns} FROM ${object}`)) {
        const leaked = Object.keys(record).filter((field) => /^\w{3}_local_/.test(String(record[field])));
        this.report(leaked.map((field) => `${record["Id"]} ${field}: the org doesn't know ${record[field]}`));
        const texts = Object.entries(withAnswers(record as StoredRecord)).map(([field, value]) => [
          field,
          this.textOf(value),
        ]);
        records.set(this.nameOf(String(record["Id"])), Object.fromEntries(texts));
      }
    }
    return records;
  }
}

/** The org stores the id of an appointment's order with only 15 characters. */
function isShortened(id = "", whole: unknown): boolean {
  return id.length === 15 && String(whole).startsWith(id);
}
