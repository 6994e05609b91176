import { type Sql, sql } from "#lib/utils/sql";
import { Cache } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { caching } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/cache/table-cache";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { queryLiteral } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { isRefusal } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type LocalFile, lengthOf } from "../sync-step/attachment-files.ts";
import { runSql } from "../sync-step/device-requests.ts";
import type { SyncStep } from "../sync-step.ts";
import type { Failure } from "../utils/request-base.ts";
import { type QueryReply, queryServer } from "../utils/requests.ts";

interface Copy {
  Id: string;
  Name: string;
  BodyLength: number;
}

/** What the device knew when it began to send a file. */
interface Note {
  file: LocalFile;
  length?: number;
  /** Ids of files that the server already had for the record, or that it has given to other files. */
  taken: string[];
}

const PREFIX = "FILES_BEFORE_UPLOAD.";

/**
 * Finds out whether the server has received a file although its answer was lost. Names don't tell, since several files may
 * share one, and the org may change them. So before an upload the device notes which files of the record the server has: a
 * later one of the same length is this file.
 */
export class ServerCopies {
  readonly #key: string;

  /** `taken` holds the ids that the server has given to this run's other files. */
  constructor(
    private readonly file: LocalFile,
    private readonly taken: ReadonlySet<string>,
  ) {
    this.#key = PREFIX + file.Id;
  }

  /**
   * Returns the file's id on the server if an earlier upload has arrived. Fails if nothing can be noted, such as on a full
   * device.
   */
  async findUploaded(): Promise<string | undefined> {
    const note = await this.#readNote();
    const copies = await this.#copies();
    const known = new Set([...(note?.taken ?? []), ...this.taken]);
    const later = copies.filter(({ Id, BodyLength }) => BodyLength === note?.length && !known.has(Id));
    const own =
      later.find(({ Name }) => Name === this.file.name) ?? (later.length > 0 && (await this.#renamedIn(later)));
    if (own) return own.Id;
    const taken = [...copies.map(({ Id }) => Id), ...this.taken];
    const length = note?.length ?? (await lengthOf(String(this.file.file_path)));
    await runAsOne(caching(this.#key, JSON.stringify({ file: this.file, length, taken } satisfies Note)));
    return undefined;
  }

  async #readNote(): Promise<Note | undefined> {
    const query = selectFrom("ClientCache", { key: this.#key });
    const [row] = await execQuery<{ value: string }>({ query });
    return row && JSON.parse(row.value);
  }

  /**
   * Finds a copy that the org has renamed. A copy with the name of another file here may be that file, whose answer was lost,
   * too.
   */
  async #renamedIn(copies: readonly Copy[]): Promise<Copy | undefined> {
    const query = selectFrom("SFAttachments", { parent_id: this.file.parent_id });
    const names = new Set((await execQuery<LocalFile>({ query })).map(({ name }) => name));
    return copies.find(({ Name }) => !names.has(Name));
  }

  forget(): void {
    Cache.deleteFromDBCache(this.#key);
  }

  async #copies(): Promise<Copy[]> {
    const parent = queryLiteral(String(this.file.parent_id));
    const query = `SELECT Id, Name, BodyLength FROM Attachment WHERE ParentId = ${parent} ORDER BY CreatedDate`;
    try {
      const reply: QueryReply<Copy> = await queryServer(query);
      return reply.records ?? [];
    } catch (failure) {
      if (isRefusal((failure as Failure).error)) return []; // a technician who can't see files may still be allowed to add them
      throw failure;
    }
  }
}

/** Returns the statement that notes for all waiting files that this id on the server belongs to none of them. */
export function notingAsTaken(id: string): Sql {
  return sql`UPDATE ClientCache SET value = json_insert(value, '$.taken[#]', ${id}) WHERE key LIKE ${`${PREFIX}%`}`;
}

/** Returns files that the technician deleted before the device could tell whether the server has them. */
export async function deletedOnTheirWay(step: SyncStep): Promise<LocalFile[]> {
  const rows = await runSql<{ file: string }>(
    step,
    sql`SELECT json_extract(value, '$.file') AS file FROM ClientCache
      WHERE key LIKE ${`${PREFIX}%`} AND json_extract(value, '$.file.Id') NOT IN (SELECT Id FROM SFAttachments)`,
  );
  return rows.map(({ file }) => JSON.parse(file) as LocalFile);
}
