import { copyFileSync, mkdirSync, statSync } from "node:fs";
import { dirname } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";
import { hasLostChanges } from "#container/damaged-log";
import type { Statement } from "#container/page/bridge-types";
import { type Form, isAboutData, isSelect, PreparedStatements, type Texts } from "#container/prepared-statements";

/**
 * Kilobytes of memory for pages of the file: enough for the whole file, since each page that is read again is decrypted again.
 */
const PAGE_CACHE = 1_000_000;

export interface StatementOutcome {
  /** JSON text of the list of records. For a single SELECT, each record is only the list of its values. */
  records: string;
  /** The columns to which these values belong, in the same order. */
  names?: string[];
  rowsAffected: number;
  insertId?: number;
}

/** A technician's encrypted database. */
export class Database {
  readonly #sqlite: Sqlite.Database;
  readonly #statements: PreparedStatements;
  readonly #onSkipped: (error: Error) => void;
  #isDamaged = false;

  /** `onSkipped` gets the error of each statement that failed while the rest of its list went on. */
  constructor(file: string, key: Buffer, onSkipped: (error: Error) => void) {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    this.#onSkipped = onSkipped;
    const log = `${file}-wal`;
    const hasLog = sizeOf(log) > 0; // the application was ended in the middle of its work
    // SQLite treats an empty file as a new database, and deletes the log, which may hold all that is left of the old one
    if (sizeOf(file) < 2 && hasLog) throw new Sqlite.SqliteError("The database is gone from its file", "SQLITE_NOTADB");
    this.#sqlite = new Sqlite(file);
    this.#statements = new PreparedStatements(this.#sqlite);
    this.#sqlite.pragma(`key = 'raw:${key.toString("hex")}'`);
    try {
      this.#sqlite.pragma("journal_mode = WAL");
      if (hasLog) this.#saveLog(log);
    } catch (error) {
      this.#sqlite.close(); // otherwise closing it later would delete the log of the database that has taken its place
      throw error;
    }
    this.#sqlite.pragma("synchronous = FULL"); // saved work survives a power cut
    this.#sqlite.pragma("temp_store = MEMORY"); // temporary files would not be encrypted
    this.#sqlite.pragma(`cache_size = -${PAGE_CACHE}`);
  }

  /** Whether a statement has met a part of the file that can't be read. */
  get isDamaged(): boolean {
    return this.#isDamaged;
  }

  /**
   * Runs the statements in one transaction and returns the outcome of the last. With `rollBack` the first failure undoes them
   * all; without it the others stay, and only a failure of the last one is thrown. With `writesBefore`, nothing runs if
   * anything was written after the database's `total_changes()` had this value.
   */
  run(statements: Statement[], rollBack: boolean, writesBefore?: number): StatementOutcome {
    if (writesBefore !== undefined && writesBefore !== this.#countWrites())
      throw new Error("Somebody has written since");
    const [first, ...more] = splitDrops(statements);
    if (!first) throw new Error("There is no statement to run");
    if (more.length === 0) {
      // after other statements, callers read the text itself, which needs the names
      const isPlainSelect = /^\s*select/i.test(first.text);
      return this.#execute(first, isPlainSelect ? "list" : "object");
    }
    if (!rollBack) return this.#runWithGaps([first, ...more]);
    try {
      return this.#sqlite.transaction(() => [first, ...more].map((each) => this.#execute(each)).at(-1)!)();
    } catch (error) {
      this.#statements.forget(); // changes to tables may have been undone too
      throw error;
    }
  }

  /** The records of one SELECT. Any other statement is refused. */
  read(select: string, values: string[] = []): Record<string, unknown>[] {
    // some statements act as soon as they are compiled
    const statement = isSelect(select) ? this.#sqlite.prepare<unknown[], Record<string, unknown>>(select) : undefined;
    if (!statement?.readonly) throw new Error("Only a SELECT is allowed here");
    return statement.all(...values);
  }

  close(): void {
    this.#sqlite.close();
  }

  #countWrites(): unknown {
    return this.read("SELECT total_changes() AS writes")[0]!["writes"];
  }

  #runWithGaps(statements: Statement[]): StatementOutcome {
    let failure: unknown;
    const outcome = this.#sqlite.transaction(() => {
      let latest: StatementOutcome | undefined;
      for (const statement of statements) {
        if (failure) this.#onSkipped(failure as Error);
        failure = undefined;
        try {
          latest = this.#execute(statement);
        } catch (error) {
          // some failures, such as a full disk, end the transaction: the statements that follow would run outside it
          if (!this.#sqlite.inTransaction) throw error;
          failure = error;
        }
      }
      return latest!;
    })();
    if (failure) throw failure;
    return outcome;
  }

  /** Keeps a copy of a log that can't be read to its end. */
  #saveLog(log: string): void {
    const [{ log: taken }] = this.#sqlite.pragma("wal_checkpoint") as [{ log: number }];
    const pageSize = this.#sqlite.pragma("page_size", { simple: true }) as number;
    if (!hasLostChanges(log, pageSize, taken)) return;
    copyFileSync(log, `${log}-damaged-${Date.now()}`);
    this.#isDamaged = true;
  }

  #execute(statement: Statement, form: Form = "object"): StatementOutcome {
    try {
      return this.#carryOut(statement, form);
    } catch (error) {
      this.#isDamaged ||= isDamage(error);
      throw error;
    }
  }

  #carryOut({ text, values: given }: Statement, form: Form): StatementOutcome {
    if (isForbidden(text)) throw new Error("Such a statement is not allowed here");
    if (!isAboutData(text)) this.#statements.forget();
    const { prepared, values } = this.#statements.prepare(text, given);
    const { statement, names, texts } = prepared;
    if (!statement.reader) {
      const { changes, lastInsertRowid } = statement.run(...values);
      return { records: "[]", rowsAffected: changes, insertId: Number(lastInsertRowid) };
    }
    const written = readTexts(texts(form), values);
    if (written === undefined) return { records: readRecords(statement, names, values), rowsAffected: 0 };
    return { records: written, rowsAffected: 0, ...(form === "list" && { names }) };
  }
}

/** Whether an error means that the database file is damaged, rather than that something wrong was asked of it. */
export function isDamage(error: unknown): boolean {
  return /^SQLITE_(CORRUPT|NOTADB)/.test((error as { code?: string }).code ?? "");
}

function sizeOf(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.size ?? 0;
}

function readTexts(texts: Texts | undefined, values: unknown[]): string | undefined {
  try {
    return texts && `[${texts.all(...values).join()}]`;
  } catch {
    return undefined; // the record holds bytes, which the database can't write as JSON
  }
}

/** Reads the records as JSON text. Bytes become base64. */
function readRecords(statement: Sqlite.Statement, names: string[], values: unknown[]): string {
  const rows = statement.raw().all(...values) as unknown[][];
  const shown = (value: unknown) => (Buffer.isBuffer(value) ? value.toString("base64") : value);
  return JSON.stringify(rows.map((row) => Object.fromEntries(row.map((value, index) => [names[index], shown(value)]))));
}

/** Refuses statements that would end the transaction around their list, or take data out of the encrypted file. */
function isForbidden(text: string): boolean {
  if (isAboutData(text)) return false;
  const words = text.replace(/--.*|\/\*[\s\S]*?\*\/|["'`[\]]/g, " ");
  const statement = words.replace(/^[\s;]*(explain\s+(query\s+plan\s+)?)?/i, "");
  const isOfTransaction = /^(begin|commit|end|rollback|savepoint|release)\b/i.test(statement);
  const leavesFile = /^(attach|detach|vacuum\b.*\binto|pragma\s+(\w+\s*\.\s*)?(hex)?(re)?key)\b/is.test(statement);
  return isOfTransaction || leavesFile;
}

/** Matches one DROP TABLE and what follows. A quoted name may hold the ";" that otherwise ends a statement. */
const DROP_AND_MORE = /^(drop table(?:"[^"]*"|'[^']*'|`[^`]*`|\[[^\]]*\]|[^;"'`[])*;)(.*\S.*)$/is;

/** "DROP TABLE …; CREATE TABLE …" is the only text that may hold two statements. The second one runs at the end of the list. */
function splitDrops(statements: Statement[]): Statement[] {
  const later: Statement[] = [];
  const now = statements.map((statement) => {
    const [, drop, rest] = DROP_AND_MORE.exec(statement.text) ?? [];
    if (!drop || !rest) return statement;
    later.push({ text: rest });
    return { text: drop };
  });
  return later.length > 0 ? [...now, ...splitDrops(later)] : now;
}
