/*
 * Checks that REBASE puts the org's new values into the starting values of waiting changes and
 * into the temporary copy of a download, with a real database in a folder of its own. The two runs
 * differ in the logs that exist and in the column that holds the starting values.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { Database } from "#container/database";
import { accessData } from "#container/laptop/data-access";

it.each([
  ["the application", ["ClientSyncLog", "ClientSuccSyncLog"], "old_values"],
  ["the explorer", ["ClientSyncLog", "ClientSyncLogTransient"], "Fields"],
])(
  "tells %s what the org has got: waiting changes start there, and no sync brings the value from before back",
  (_, logs, start) => {
    const folder = mkdtempSync(join(tmpdir(), "data-access-"));
    const database = new Database(join(folder, "klor.db"), Buffer.alloc(32, 7), () => {});
    onTestFinished(() => {
      database.close();
      rmSync(folder, { recursive: true });
    });
    const before = JSON.stringify({ Name: 'Hall "1"', Floors: 2, counted: ["Visits"] });
    const statements = [
      ...logs.flatMap((log) => [
        `CREATE TABLE ${log} (Id, ${start})`,
        `INSERT INTO ${log} VALUES ('a1', '${before}'), ('a2', '${before}'), ('a3', '')`,
      ]),
      "CREATE TABLE TEMP__Site (Id, Name)",
      "INSERT INTO TEMP__Site VALUES ('a1', 'Hall'), ('a2', 'Hall'), ('a3', 'Somebody else''s')",
    ];
    database.run(
      statements.map((text) => ({ text })),
      true,
    );
    // City is neither in the logged JSON nor a column of TEMP__Site, so it has to stay out of both
    // without an error.
    const fields = [
      { name: "Name", value: "Hall's", before: "Hall" },
      { name: "City", value: "Kiel", before: "" },
    ];
    accessData(database, "REBASE", { objectName: "Site", recordIds: ["a1", "a3"], fields });
    for (const log of logs) {
      const starts = database.read(`SELECT ${start} AS start FROM ${log}`).map((row) => row["start"]);
      // In a1, only Name changes. a2 isn't among the ids, and the empty text of a3 is passed over,
      // since it is no JSON.
      expect(starts).toEqual([JSON.stringify({ Name: "Hall's", Floors: 2, counted: ["Visits"] }), before, ""]);
    }
    const names = database.read("SELECT Name FROM TEMP__Site").map((row) => row["Name"]);
    // a3 is among the ids, but its name isn't the "before" value Hall, so somebody else's change
    // stays.
    expect(names).toEqual(["Hall's", "Hall", "Somebody else's"]);
  },
);
