/*
 * Runs the statements that `SQLSchema` builds in a real SQLite database in memory, so that most
 * tests check the resulting rows and not the wording. The database is new for each test, but
 * `SQLSchema.tables` is static: a schema that one test adds is still there in the next, until it
 * is added again under the same name.
 */
import Sqlite from "better-sqlite3-multiple-ciphers";
import { beforeEach, describe, expect, it } from "vitest";
import { toServersTimeOfDay } from "#lib/datetimeutils/time-of-day";
import type { Sql } from "#lib/utils/sql";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import { SQLSchema, toStoredValues } from "./sqlschema.ts";

/**
 * `Amount` becomes a DOUBLE column and the others VARCHAR, which is why amounts are read back as
 * numbers although they are written as texts.
 */
const ORDER = {
  name: "ACME__Service_Order__c",
  fields: [
    { name: "Id", type: "id" },
    { name: "Name", type: "string" },
    { name: "Amount", type: "currency" },
    { name: "Done", type: "boolean" },
  ],
};

let database: Sqlite.Database;
const run = (statement: Sql | string) => database.exec(String(statement));
const read = (statement: Sql | string) => database.prepare(String(statement)).all();

beforeEach(() => {
  // Has to be set before a schema is added, because `objectSchema` uses it to find the catalogue's
  // entry for an object.
  KLOR.OrgNamespace = "ACME";
  database = new Sqlite(":memory:");
});

describe("schemas", () => {
  it("create every table that the catalogue lists", () => {
    for (const table of Object.keys(SQLSchema.tables)) run(SQLSchema.getCreateQuery(table));
    expect(read("SELECT name FROM sqlite_master WHERE type = 'table' AND name LIKE 'Client%' ORDER BY name")).toEqual(
      [
        "ClientCache",
        "ClientDataOnDemand",
        "ClientSuccSyncLog",
        "ClientSyncConflict",
        "ClientSyncLog",
        "ClientSyncLogTransient",
        "ClientWriteIntent",
      ].map((name) => ({ name })),
    );
  });

  it("name a table that is missing", () => {
    expect(() => SQLSchema.getCreateQuery("Nothing")).toThrow("SQL table schema not found by 'Nothing'");
  });
});

describe("statements", () => {
  const stored = () => read(SQLSchema.getSelectQuery(ORDER.name, {}));

  beforeEach(() => {
    SQLSchema.addSObjectSchema(ORDER);
    run(SQLSchema.getCreateQuery(ORDER.name));
  });

  it("store what a sync brings as text, and nothing as the empty text", () => {
    // Looks like a quote, a placeholder of `bindSQLParams` and a replacement pattern of
    // `String.replace`; none of them may take effect.
    const odd = "O'Brien {{Id_0}} $& \n🔧";
    const records = [
      { Id: "1", Name: odd, Amount: 2.5, Done: true, Unknown: "x" },
      { Id: "2", Amount: 0, Done: false },
    ];
    run(SQLSchema.getInsertQuery(ORDER.name, records, true));
    // Replaces the whole row: columns that the record lacks become empty and don't keep their old
    // values.
    run(SQLSchema.getInsertReplaceQuery(ORDER.name, { Id: "2", Name: "New" }));
    expect(stored()).toEqual([
      { Id: "1", Name: odd, Amount: 2.5, Done: "true" },
      { Id: "2", Name: "New", Amount: "", Done: "" },
    ]);
  });

  it("store an address and a place on the map, which come in one piece, as one can read them", () => {
    const fields = Object.entries({ Address: "address", Place: "location", Other: "address" });
    SQLSchema.addSObjectSchema({ name: "Site", fields: fields.map(([name, type]) => ({ name, type })) });
    // `state` is dropped as it has no value, and `latitude` because it is no part of an address. A
    // longitude of 0 does count as a value.
    const Address = { city: "Kiel", state: null, street: "1 Mill Lane", postalCode: "24103", latitude: 54.3 };
    const Place = { latitude: 54.3, longitude: 0 };
    const readable = { Address: "1 Mill Lane, 24103, Kiel", Place: "54.3, 0", Other: null };
    expect(toStoredValues("Site", { Address, Place, Other: null })).toEqual(readable);
  });

  it.each([
    ["14:30:00.000Z", "14:30", "14:30:00.000Z"],
    ["14:30:00.000+0000", "14:30", "14:30:00.000Z"],
    ["14:30:15.000Z", "14:30:15", "14:30:15.000Z"],
    ["9:05", "9:05", "09:05:00.000Z"], // typed here
    ["noon", "noon", "noon"],
    [null, null, null],
  ])("store the time of day %s as %s, and the server gets it back as %s", (given, stored, sent) => {
    SQLSchema.addSObjectSchema({ name: "Site", fields: [{ name: "Opens", type: "time" }] });
    const { Opens } = toStoredValues("Site", { Opens: given });
    expect([Opens, toServersTimeOfDay(Opens)]).toEqual([stored, sent]);
  });

  it("are refused if they would change every row", () => {
    // An empty object is a condition of its own and doesn't fall back to the `Id`, so the
    // statement ends after WHERE.
    expect(() => run(SQLSchema.getUpdateQuery(ORDER.name, { Name: "Everybody's" }, {}))).toThrow("incomplete input");
  });

  it("are texts for offices' modules", () => {
    const { SQLSchema: schema } = KLOR.Package("com.tarvonel.client.sync.api") as unknown as Record<
      string,
      typeof SQLSchema
    >;
    // `toBe` would fail for a `Sql` object. The schema is found because the subclass inherits the
    // same `tables`.
    expect(schema!.getSelectQuery(ORDER.name, {})).toBe(`SELECT * FROM \`${ORDER.name}\` WHERE 1 = 1`);
  });

  it("change and delete exactly the rows that are meant", () => {
    run(
      SQLSchema.getInsertQuery(
        ORDER.name,
        ["1", "2", "3"].map((Id) => ({ Id, Name: "Old" })),
        true,
      ),
    );
    // Without a condition the `Id` selects the row and isn't assigned; `Unknown` has no column and
    // is skipped.
    run(SQLSchema.getUpdateQuery(ORDER.name, { Id: "1", Name: "By its id", Unknown: "x" }));
    // With a condition the `Id` is assigned too, so row 2 becomes row 9. Unlike an INSERT, an
    // UPDATE keeps the number 0.
    run(SQLSchema.getUpdateQuery(ORDER.name, { Id: "9", Amount: 0 }, "2"));
    // "old" finds "Old" because the columns are created with COLLATE NOCASE.
    run(SQLSchema.getUpdateQuery(ORDER.name, { Done: "true" }, { Name: "old", Id: "3" }));
    // Neither a condition nor an `Id`: this matches no row, and neither does the empty list below.
    run(SQLSchema.getUpdateQuery(ORDER.name, { Name: "Of nobody" }));
    run(SQLSchema.getDeleteQuery(ORDER.name, []));
    expect(stored()).toEqual([
      { Id: "1", Name: "By its id", Amount: "", Done: "" },
      { Id: "9", Name: "Old", Amount: 0, Done: "" },
      { Id: "3", Name: "Old", Amount: "", Done: "true" },
    ]);
    run(SQLSchema.getDeleteQuery(ORDER.name, ["1", "9"]));
    expect(stored()).toHaveLength(1);
  });
});
