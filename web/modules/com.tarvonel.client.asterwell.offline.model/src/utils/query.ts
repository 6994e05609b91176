import { BaseObject } from "#lib/api";
import { Deferred, KLOR, type Outcome } from "#lib/utils";
import { Sql, sqlName } from "#lib/utils/sql";
import { type SqlValue, sqlLiteral } from "#lib/utils/sql-literal";
import type { SqlRow } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import { execQuery, runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";

/** The number of ids or rows in one statement. */
const AT_ONCE = 200;

/** A column of a table that is created or written to. */
export interface QueryColumn {
  name: string;
  type?: string;
  isUnique?: boolean;
}

type Names = string | readonly string[];
type Row = Readonly<Record<string, SqlValue>>;

/**
 * Lets an office's own code build a statement piece by piece:
 *
 *     const query = new Query().select(["Id", "Name"]).from("Account").where("Name").like("Dairy");
 *     const accounts = await query.execute();
 */
export class Query extends BaseObject {
  /** Whether a statement has failed, which also leaves the result empty. */
  failed = false;
  /** A list of statements if the ids had to be split into batches. */
  #text: string | string[];
  #hasCondition = false;
  #columns: readonly QueryColumn[] = [];
  /** The statements for the further rows of a long list, to run after the first one. */
  #following: string[] = [];

  constructor({ query = "" }: { query?: string } = {}) {
    super();
    this.#text = query;
  }

  /** The statement, or the list of statements. */
  q(): string | string[] {
    return this.#text;
  }

  clone(): Query {
    const copy = new Query();
    copy.#text = typeof this.#text === "string" ? this.#text : [...this.#text];
    copy.#hasCondition = this.#hasCondition;
    copy.#columns = this.#columns;
    copy.#following = [...this.#following];
    return copy;
  }

  query(text: string): this {
    this.#text = text;
    return this;
  }

  select(fields: Names): this {
    return this.query(`SELECT ${listed(fields)}`);
  }

  selectDistinct(fields: Names): this {
    return this.query(`SELECT DISTINCT ${listed(fields)}`);
  }

  update(table: string): this {
    return this.query(`UPDATE ${sqlName(table)} `);
  }

  deleteFrom(table: string): this {
    return this.query(`DELETE FROM ${table}`);
  }

  insertInto(table: string): this {
    return this.query(`INSERT INTO ${sqlName(table)}`);
  }

  replaceInto(table: string): this {
    return this.query(`INSERT OR REPLACE INTO ${sqlName(table)}`);
  }

  insertIntoSelect(target: string, columns: readonly QueryColumn[], source: string, fields: Names): this {
    const into = this.query(`INSERT INTO ${sqlName(target)} `).columns(columns);
    return into.#add(` SELECT ${listed(fields)} FROM ${sqlName(source)}`);
  }

  from(tables: Names): this {
    return this.#add(` FROM ${listed(tables)}`);
  }

  /** Adds a condition. All conditions must hold. */
  where(condition: string): this {
    const word = this.#hasCondition ? "AND" : "WHERE";
    this.#hasCondition = true;
    return this.#add(` ${word} ${condition}`);
  }

  and(condition: string): this {
    return this.#add(` AND ${condition}`);
  }

  or(condition: string): this {
    return this.#add(` OR ${condition}`);
  }

  setValue(column: string): this {
    return this.#add(` SET ${column}`);
  }

  andSetValue(column: string): this {
    return this.#add(` , ${column}`);
  }

  equals(value: SqlValue): this {
    return this.#add(` = ${quoted(value)}`);
  }

  like(value: string): this {
    return this.#add(` LIKE ${quoted(`%${value}%`)}`);
  }

  /** Compares with a list of texts, or with the results of another query. */
  within(values: Names | Query): this {
    if (!(values instanceof Query)) return this.#add(` IN (${quotedList([values].flat())})`);
    const text = values.q();
    return typeof text === "string" ? this.#add(` IN (${text})`) : this.#addEach(text.map((each) => ` IN (${each})`));
  }

  batchWithinIds(ids: readonly string[]): this {
    return this.#addEach(batchesOf(ids, AT_ONCE).map((batch) => ` IN (${quotedList(batch)})`));
  }

  orderBy(sorting: string): this {
    return this.#add(` Order By ${sorting}`);
  }

  desc(): this {
    return this.#add(" DESC ");
  }

  limit(count: number): this {
    return this.#add(` LIMIT ${count}`);
  }

  offset(count: number): this {
    return this.#add(` OFFSET ${count}`);
  }

  columns(columns: readonly QueryColumn[]): this {
    this.#columns = columns;
    return this.#add(` (${columns.map(({ name }) => `'${name}'`).join(",")})`);
  }

  /** Writes rows into the columns named before. */
  values(rows: Row | readonly Row[]): this {
    const written = ([rows].flat() as Row[]).map(
      (row) => ` (${this.#columns.map(({ name }) => quoted(row[name] || "")).join(",")})`,
    );
    const [first = "", ...others] = batchesOf(written, AT_ONCE).map(
      (batch) => `${this.#text} VALUES ${batch.join(",")}`,
    );
    this.#following = others;
    return this.query(first);
  }

  /** Resolves with the rows of a SELECT. It never fails: see `failed`. */
  execute<Found extends object = SqlRow>(): Outcome<Found[]> {
    const statements = [this.#text, ...this.#following.splice(0)].flat();
    return this.#answer(async () => {
      let rows: Found[] = [];
      for (const query of statements) rows = await this.#orNone(execQuery<Found>({ query: new Sql(query) }));
      return rows;
    });
  }

  /** Creates an empty table, and replaces an existing one of that name. */
  createTable(table: string, columns: readonly QueryColumn[]): Outcome<SqlRow[]> {
    const described = columns.map(({ name, type = "VARCHAR", isUnique }) => {
      return `'${name}' ${type}${isUnique ? " UNIQUE " : ""}`;
    });
    const all = ["'RecordId' INTEGER PRIMARY KEY  AUTOINCREMENT ", ...described].join(",");
    return this.#runTogether([`DROP TABLE IF EXISTS ${sqlName(table)}`, `CREATE TABLE ${sqlName(table)} ( ${all} )`]);
  }

  /** The target stays as it is if the source doesn't exist. */
  replaceTable(source: string, target: string): Outcome<SqlRow[]> {
    return this.#runTogether([
      `DROP TABLE IF EXISTS ${sqlName(target)}`,
      `ALTER TABLE ${sqlName(source)} RENAME TO ${sqlName(target)}`,
    ]);
  }

  dropTable(table: string): Outcome<SqlRow[]> {
    return this.query(`DROP TABLE IF EXISTS ${sqlName(table)};`).execute();
  }

  #runTogether(statements: string[]): Outcome<SqlRow[]> {
    this.query(statements.join("; "));
    return this.#answer(() => this.#orNone(runAsOne(statements.map((text) => new Sql(text)))));
  }

  #answer<Found>(work: () => Promise<Found[]>): Outcome<Found[]> {
    return Deferred.of(work()).promise();
  }

  async #orNone<Found>(rows: PromiseLike<Found[]>): Promise<Found[]> {
    try {
      return await rows;
    } catch {
      this.failed = true; // the request has already logged the reason
      return [];
    }
  }

  #add(text: string): this {
    this.#text = typeof this.#text === "string" ? this.#text + text : this.#text.map((each) => each + text);
    return this;
  }

  /** Appends one text to each statement. A single statement is repeated for each text. */
  #addEach(texts: readonly string[]): this {
    const before = this.#text;
    this.#text = texts.map((text, at) => (typeof before === "string" ? before : (before[at] ?? "")) + text);
    return this;
  }
}

function listed(names: Names): string {
  return [names].flat().join(",");
}

function quoted(value: SqlValue): string {
  return sqlLiteral(String(value));
}

/** An empty list matches only empty values. */
function quotedList(values: readonly SqlValue[]): string {
  return (values.length > 0 ? values : [""]).map((value) => quoted(value ?? "")).join(",");
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.utils").Class("Query", Query);
