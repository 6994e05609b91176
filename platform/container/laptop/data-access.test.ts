import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { Database } from "#container/database";
import { accessData } from "#container/laptop/data-access";

const APPLICATION = { logs: ["ClientSyncLog", "ClientSuccSyncLog"], columns: ["old_values", "new_values"] } as const;
const EXPLORER = { logs: ["ClientSyncLog", "ClientSyncLogTransient"], columns: ["Fields"] } as const;

it.each([
  ["the application", APPLICATION],
  ["the explorer", EXPLORER],
])(
  "tells %s what the org has got: waiting changes start there, and a running sync doesn't bring back what was before",
  (_, { logs, columns }) => {
    const folder = mkdtempSync(join(tmpdir(), "data-access-"));
    const database = new Database(join(folder, "klor.db"), Buffer.alloc(32, 7), () => {});
    onTestFinished(() => {
      database.close();
      rmSync(folder, { recursive: true });
    });
    const before = JSON.stringify({ Name: 'Hall "1"', Floors: 2, counted: ["Visits"] });
    const entry = (id: string, start: string) =>
      `(${[id, start, "{}"].slice(0, columns.length + 1).map((each) => `'${each}'`)})`;
    const copy = "TEMP__Site";
    const statements = [
      ...logs.map((log) => `CREATE TABLE ${log} (Id, ${columns})`),
      ...logs.map((log) => `INSERT INTO ${log} VALUES ${[entry("a1", before), entry("a2", before), entry("a3", "")]}`),
      `CREATE TABLE ${copy} (Id, Name)`,
      `INSERT INTO ${copy} VALUES ('a1', 'Hall'), ('a2', 'Hall')`,
    ];
    database.run(
      statements.map((text) => ({ text })),
      true,
    );
    const fields = [
      { name: "Name", value: "Hall's" },
      { name: "City", value: "Kiel" },
    ];
    accessData(database, "REBASE", { objectName: "Site", recordIds: ["a1", "a3"], fields });
    const [start] = columns;
    for (const log of logs) {
      const starts = database.read(`SELECT ${start} AS start FROM ${log}`).map((row) => row["start"]);
      expect(starts).toEqual([JSON.stringify({ Name: "Hall's", Floors: 2, counted: ["Visits"] }), before, ""]);
    }
    expect(database.read(`SELECT Name FROM ${copy}`)).toEqual([{ Name: "Hall's" }, { Name: "Hall" }]);
  },
);
