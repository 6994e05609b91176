import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { FastifyInstance } from "fastify";
import { writeDurably } from "#container/durable-files";
import { objectOf, objects } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { type Moment, now } from "#org/crm/times";
import type { KeptInserts } from "#org/service/uploads/insert-book";
import type { KeptSession } from "#org/sign-in/sessions";
import { beginAnew, type State } from "#org/state";

/** All changes to the org since its first day. The demonstration itself is read from its data files each time. */
interface Kept {
  begun: number;
  records: CrmRecord[];
  inserts: KeptInserts;
  sessions: KeptSession[];
}

/** What each record of the demonstration is like, by id, and since when. */
type Versions = Record<string, [fingerprint: string, since: Moment]>;

/**
 * Lets an org continue where it stopped, so that devices find the same org after each start. Changes are stored before the
 * answer goes out, since devices then forget what they have sent.
 */
export function persistIn(folder: string, server: FastifyInstance, state: State): void {
  const kinds = [...objects.keys()].filter((name) => name !== "ZAVAZ__KLOR_Job_Logs__c");
  const files = join(folder, "files");
  const file = join(folder, "org.json");
  const versionsFile = join(folder, "demonstration.json");
  /** The contents that are in these files. */
  const stored = new Map<string, Buffer>();
  mkdirSync(files, { recursive: true, mode: 0o700 });
  if (existsSync(file)) load(JSON.parse(readFileSync(file, "utf8")));

  /** The state that is in the folder. The first answer stores it anew, since this version may have brought something. */
  let written: string | undefined;
  /** The first day of the org whose versions are in the folder. */
  let noted: number | undefined;
  server.addHook("onSend", async () => {
    if (stateOfAffairs() !== written) save();
  });
  server.addHook("onClose", async () => save());

  /** A text that changes with everything that has to be kept. */
  function stateOfAffairs(): string {
    const changes = kinds.map((name) => state.records.of(name).changes);
    return [state.begun, state.sessions.kept().length, ...changes].join();
  }

  function load({ begun, records, inserts, sessions }: Kept): void {
    beginAnew(state, begun);
    dateNews(existsSync(versionsFile) ? JSON.parse(readFileSync(versionsFile, "utf8")) : {});
    for (const record of records) {
      const { name } = objectOf(record.Id)!;
      state.records.of(name).put(record);
      const content = join(files, record.Id);
      if (name === "Attachment" && existsSync(content)) stored.set(record.Id, readFileSync(content));
    }
    for (const [id, content] of stored) state.contents.set(id, content);
    state.insertBook.restore(inserts);
    state.sessions.restore(sessions);
  }

  /**
   * What a new version of the demonstration brings counts as changed now, since devices ask for changes only. So does everything
   * if the folder doesn't say what the org had before.
   */
  function dateNews(known: Versions): void {
    const today = now();
    for (const record of allRecords()) {
      const [fingerprint, since = today] = known[record.Id] ?? [];
      const date = fingerprint === fingerprintOf(record) ? since : today;
      const { name } = objectOf(record.Id)!;
      state.records.of(name).put({ ...record, LastModifiedDate: date, SystemModstamp: date });
    }
  }

  function allRecords(): CrmRecord[] {
    return kinds.flatMap((name) => [...state.records.of(name).all()]);
  }

  function noteVersions(): void {
    const versions = allRecords().map((record) => [record.Id, [fingerprintOf(record), record["LastModifiedDate"]]]);
    writeDurably(versionsFile, JSON.stringify(Object.fromEntries(versions)));
    noted = state.begun;
  }

  function save(): void {
    written = stateOfAffairs();
    if (noted !== state.begun) noteVersions();
    const changed = allRecords().filter(({ ChangedBy }) => ChangedBy !== undefined);
    for (const { Id, IsDeleted } of changed) {
      const content = state.contents.get(Id);
      if (IsDeleted) rmSync(join(files, Id), { force: true });
      else if (content && content !== stored.get(Id)) {
        writeDurably(join(files, Id), content);
        stored.set(Id, content);
      }
    }
    const kept: Kept = {
      begun: state.begun,
      records: changed,
      inserts: state.insertBook.kept(),
      sessions: state.sessions.kept(),
    };
    writeDurably(file, JSON.stringify(kept));
  }
}

/** Changes with everything in the record but its dates of change. */
function fingerprintOf({ LastModifiedDate, SystemModstamp, ...values }: CrmRecord): string {
  return createHash("sha256").update(JSON.stringify(values)).digest("base64url");
}
