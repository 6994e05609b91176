/*
 * Checks Database against real encrypted files: how lists of statements succeed, fail and roll
 * back, what records look like, which texts are refused, and what is left after a kill. Each test
 * gets a fresh folder with an empty Account table and closes its database afterwards. Most tests
 * go through the helper run, which doesn't ask for a rollback, so they call database.run directly
 * where rollback, bound values or a write count matter. Errors that the database reports without
 * throwing them gather in skipped.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { Database } from "#container/database";
import { recordsOf } from "#container/page/records";

/**
 * The writer process gets the same bytes as hex, and the test for a wrong key fills its own with 8
 * instead of 7.
 */
const KEY = Buffer.alloc(32, 7);

let folder: string;
let database: Database;
let skipped: string[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "database-"));
  skipped = [];
  // The callback hears only of failures that a list went on after. A failure that is thrown
  // doesn't reach it.
  database = new Database(join(folder, "klor.db"), KEY, ({ message }) => skipped.push(message));
  run("CREATE TABLE Account (Id VARCHAR PRIMARY KEY COLLATE NOCASE, Name VARCHAR, Turnover DOUBLE)");
});

afterEach(() => {
  // The connection has to be closed before its folder goes, since Windows refuses to delete open
  // files.
  database.close();
  rmSync(folder, { recursive: true });
});

/**
 * Returns records as objects in both forms: a single SELECT comes as bare values plus names, which
 * recordsOf joins, while other texts come as finished JSON objects.
 */
function run(...statements: string[]): unknown {
  const { records, names } = database.run(
    statements.map((text) => ({ text })),
    false,
  );
  return names ? recordsOf(records, names) : JSON.parse(records);
}

const insert = (id: string) => `INSERT INTO Account VALUES ('${id}', 'Name ${id}', 1.5)`;
const BROKEN = "INSERT INTO Nowhere VALUES (1)";

describe("a list of statements", () => {
  // In the last case the text is split, so the order is DROP, INSERT, CREATE. The INSERT finds no
  // table and is skipped, and the CREATE at the end leaves an empty one: no records stay, one
  // error is reported.
  it.each<{ what: string; statements: string[]; rollBack: boolean; fails: boolean; stays: string[]; skips: number }>([
    {
      what: "goes on after a failure",
      statements: [insert("1"), BROKEN, insert("2")],
      rollBack: false,
      fails: false,
      stays: ["1", "2"],
      skips: 1,
    },
    {
      what: "fails with its last statement alone",
      statements: [insert("1"), BROKEN],
      rollBack: false,
      fails: true,
      stays: ["1"],
      skips: 0,
    },
    {
      what: "is undone as a whole on request",
      statements: [insert("1"), BROKEN, insert("2")],
      rollBack: true,
      fails: true,
      stays: [],
      skips: 0,
    },
    {
      what: "drops a table and makes it again at the end",
      statements: ["drop table if exists Account; CREATE TABLE Account (Id)", insert("1")],
      rollBack: false,
      fails: false,
      stays: [],
      skips: 1,
    },
  ])("$what", ({ statements, rollBack, fails, stays, skips }) => {
    const list = () =>
      database.run(
        statements.map((text) => ({ text })),
        rollBack,
      );
    // The message is that of the broken statement itself, with rollback and without.
    if (fails) expect(list).toThrow("no such table: Nowhere");
    else list();
    expect(run("SELECT Id FROM Account ORDER BY Id")).toEqual(stays.map((Id) => ({ Id })));
    expect(skipped).toHaveLength(skips);
  });

  // The count is taken after record 1. Adding 2 still matches it but raises it, so adding 3 with
  // the same old count is refused before anything runs.
  it("runs on request only if nobody has written since", () => {
    run(insert("1"));
    const [{ writes }] = run("SELECT total_changes() AS writes") as [{ writes: number }];
    const add = (id: string) => database.run([{ text: insert(id) }], true, writes);
    add("2");
    expect(() => add("3")).toThrow("Somebody has written since");
    expect(run("SELECT Id FROM Account")).toEqual([{ Id: "1" }, { Id: "2" }]);
  });
});

describe("records", () => {
  // Keys must be spelled as the SELECT spells them, not as the table does, and a star gives the
  // table's spelling. The sum 0.1 + 0.2 is 0.30000000000000004, so a number that lost digits on
  // the way to JSON would show.
  it.each<[select: string, record: unknown]>([
    ["SELECT id, NAME FROM Account", { id: "1", NAME: 'O\'Neil\n"x"' }],
    ["SELECT * FROM Account", { Id: "1", Name: 'O\'Neil\n"x"', Turnover: 0.1 + 0.2 }],
    [
      "SELECT a.id, b.*, a.turnover FROM Account a JOIN Account b ON a.Id = b.Id;",
      { id: "1", Id: "1", Name: 'O\'Neil\n"x"', Turnover: 0.1 + 0.2, turnover: 0.1 + 0.2 },
    ],
    ["SELECT DISTINCT `name` FROM Account -- all of them", { name: 'O\'Neil\n"x"' }],
    ["WITH some AS (SELECT ID FROM Account) SELECT iD, count(*) AS Count FROM some", { iD: "1", Count: 1 }],
    [
      "SELECT max(id, ','), (SELECT name FROM Account) AS n, TURNOVER FROM Account",
      { "max(id, ',')": "1", n: 'O\'Neil\n"x"', TURNOVER: 0.1 + 0.2 },
    ],
    ["SELECT x'00ff' AS Picture, NAME FROM Account", { Picture: "AP8=", NAME: 'O\'Neil\n"x"' }],
    ["PRAGMA table_info(Account)", expect.objectContaining({ name: "Id", type: "VARCHAR" })],
  ])("%s", (select, record) => {
    database.run([{ text: "INSERT INTO Account VALUES (?, ?, ?)", values: ["1", 'O\'Neil\n"x"', 0.1 + 0.2] }], false);
    // Looks for one record among several, because table_info gives a row for each column.
    expect(run(select)).toContainEqual(record);
  });

  it("come in the order that the SELECT asks for", () => {
    // Stored as b, c, a, so that neither the order of insertion nor its reverse gives the expected
    // c, b.
    run(insert("b"), insert("c"), insert("a"));
    expect(run("SELECT Id FROM Account ORDER BY Id DESC LIMIT 2")).toEqual([{ Id: "c" }, { Id: "b" }]);
  });

  it("follow the table when its columns change, also when that is undone", () => {
    const read = (id: string) => run(`SELECT * FROM Account WHERE Id = '${id}'`);
    run(insert("1"), insert("2"));
    // Reads once before the change, so that anything kept for this SELECT dates from the old
    // columns.
    read("1");
    const change = [{ text: "ALTER TABLE Account DROP Turnover" }, { text: "SELECT * FROM Account WHERE Id = '1'" }];
    // The broken third statement undoes the ALTER after the SELECT behind it has already seen two
    // columns. What was prepared then must be forgotten, or the next read would miss Turnover.
    expect(() => database.run([...change, { text: BROKEN }], true)).toThrow();
    expect(read("2")).toEqual([{ Id: "2", Name: "Name 2", Turnover: 1.5 }]);
    run(change[0]!.text);
    expect(read("2")).toEqual([{ Id: "2", Name: "Name 2" }]);
  });

  it("are asked for by texts wherever they stand, whatever they hold", () => {
    // Question marks stand inside quotes, next to a doubled quote and before a comment with a lone
    // apostrophe. None of them may be taken for a place where a value is bound.
    run("INSERT INTO 'Account' VALUES ('?', 'it''s ?', 1) -- isn't it?");
    expect(run("SELECT Name AS 'the name', 'x?' AS `?` FROM Account WHERE Id = '?'")).toEqual([
      { "the name": "it's ?", "?": "x?" },
    ]);
  });

  it.each([
    ["3", "3"],
    ["2.50", "2.5"],
    ["1e3", "1000.0"],
  ])("hold the number %s as it was given", (number, text) => {
    // Name is a text column, so SQLite turns the number into text on storing it, and the text
    // betrays its type: a whole 3 gives "3", where a floating-point 3 would give "3.0".
    run(insert("1"), insert("2"), `UPDATE Account SET Name = ${number} WHERE Turnover = 1.5`);
    // The 2 after ORDER BY must stay a column's position. As a bound value it would be a constant
    // and sort nothing, and LIMIT 1 could then return record 1.
    expect(run(`SELECT Name, Id FROM Account WHERE Name = ${number} ORDER BY 2 DESC LIMIT 1`)).toEqual([
      { Name: text, Id: "2" },
    ]);
  });

  it("of tables with more columns than a function takes arguments", () => {
    // A function call with a name and a value for each column would need 1400 arguments.
    const columns = Array.from({ length: 700 }, (_, number) => `Field_${number}`);
    run(`CREATE TABLE Wide (${columns})`, "INSERT INTO Wide (Field_699) VALUES ('last')");
    expect(run("SELECT * FROM Wide")).toEqual([expect.objectContaining({ Field_0: null, Field_699: "last" })]);
  });
});

it("takes a name in quotes for a name", () => {
  run('CREATE TABLE "a; DELETE FROM Account; b" (Id)', insert("1"));
  // The split must fall after the closing quote. At the first semicolon, inside the name, the rest
  // would begin with a DELETE that empties Account.
  run('DROP TABLE "a; DELETE FROM Account; b"; CREATE TABLE Next (Id)');
  expect(run("SELECT Id FROM Account")).toEqual([{ Id: "1" }]);
  expect(run("SELECT Id FROM Next")).toEqual([]);
});

it.each([
  "BEGIN",
  "; -- a word\n/* and another */ commit",
  "ATTACH 'plain.db' AS other KEY ''",
  "VACUUM main INTO 'plain.db'",
  "PRAGMA rekey = ''",
  "EXPLAIN PRAGMA/* of */'main'.\"key\" = 'x'",
])("refuses %j, which ends the list's transaction or leaves the encrypted file", (text) => {
  expect(() => run(text)).toThrow("not allowed");
  // A write still works after the refusal, and the listing shows that no plain.db was made. The
  // other two files belong to the open connection.
  run(insert("1"));
  expect(readdirSync(folder).toSorted()).toEqual(["klor.db", "klor.db-shm", "klor.db-wal"]);
});

it("shows nothing to somebody without the key", () => {
  run("INSERT INTO Account VALUES ('1', 'Northwind Traders', 1)");
  // The log is examined too, since fresh changes stand there before they reach the main file.
  for (const file of ["klor.db", "klor.db-wal"]) {
    const content = readFileSync(join(folder, file));
    expect(content.includes("Northwind") || content.includes("Account") || content.includes("SQLite")).toBe(false);
  }
  // Setting a key reads nothing yet. The constructor fails at its next step, the first to read the
  // file, and closes its connection.
  expect(() => new Database(join(folder, "klor.db"), Buffer.alloc(32, 8), () => undefined)).toThrow("not a database");
});

it("is whole after the container was killed in the middle of a list", async () => {
  database.close();
  const file = join(folder, "klor.db");
  // With --eval there is no script path in argv, so the file and the key follow directly after the
  // program, where the writer's slice(1) finds them.
  const writer = spawn(process.execPath, ["--input-type=module", "--eval", ENDLESS_WRITER, file, KEY.toString("hex")]);
  // The word comes after list number 20, when 21 lists are stored and the writer is going on with
  // the next.
  await once(writer.stdout, "data");
  // SIGKILL leaves no chance to close the database, so the log stays behind for the next start.
  writer.kill("SIGKILL");
  await once(writer, "exit");

  // Assigned to the shared variable so that afterEach closes this connection.
  database = new Database(file, KEY, () => undefined);
  const [{ n }] = run("SELECT count(*) AS n FROM Account") as [{ n: number }];
  expect(run("PRAGMA integrity_check")).toEqual([{ integrity_check: "ok" }]);
  expect(n).toBeGreaterThanOrEqual(1000);
  // A remainder would mean that part of a list was stored. For example, 21400 records would be 400
  // of an unfinished one.
  expect(n % 1000).toBe(0);
});

/** Writes lists of a thousand records until it is killed. */
const ENDLESS_WRITER = `
  import { writeSync } from "node:fs";
  import { createServer } from "vite";
  const [file, key] = process.argv.slice(1);
  const vite = await createServer({ configFile: false, server: { middlewareMode: true, ws: false }, logLevel: "error" });
  const { Database } = await vite.ssrLoadModule("/platform/container/database.ts");
  const database = new Database(file, Buffer.from(key, "hex"), () => undefined);
  for (let list = 0; ; list++) {
    const ids = Array.from({ length: 1000 }, (_, number) => list + "-" + number);
    database.run(ids.map((id) => ({ text: "INSERT INTO Account (Id) VALUES ('" + id + "')" })), false);
    if (list === 20) writeSync(1, "busy");
  }
`;

it("lets a reader read and do nothing else", () => {
  run(insert("1"));
  expect(database.read("SELECT Id FROM Account")).toEqual([{ Id: "1" }]);
  // RETURNING yields records like a SELECT yet writes, and user_version only reads yet is no
  // SELECT. Both are refused.
  for (const text of [
    "DELETE FROM Account",
    "WITH x AS (SELECT 1) DELETE FROM Account",
    "DELETE FROM Account RETURNING Id",
    "PRAGMA user_version",
    "PRAGMA key = 'x'",
  ]) {
    expect(() => database.read(text), text).toThrow();
  }
  // Writing still works and the count is 2, so no DELETE took effect and the attempt to set a key
  // did no harm.
  run(insert("2"));
  expect(run("SELECT count(*) AS n FROM Account")).toEqual([{ n: 2 }]);
});
