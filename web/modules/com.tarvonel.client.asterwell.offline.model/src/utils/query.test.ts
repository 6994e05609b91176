/*
 * Checks the query builder by running its statements on a test device, and by comparing the text
 * that it builds. The tests share one device and one org, which are started once, so tables made
 * by one test are still there for the next.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { ExplorerDevice } from "#modules/com.tarvonel.client.asterwell.sync/src/testing/explorer-device";
import { type Org, startOrg } from "#org/org";
import "../sql-request.ts";
import { Query } from "./query.ts";

let org: Org;
let device: ExplorerDevice;

beforeAll(async () => {
  org = await startOrg();
  device = await ExplorerDevice.start(org);
});

afterAll(async () => {
  device.stop();
  await org.stop();
});

const COLUMNS = [{ name: "Id", isUnique: true }, { name: "Name" }];
/**
 * With 200 to a statement, 401 makes batches of 200, 200 and 1, so the last one holds only P400.
 */
const ids = Array.from({ length: 401 }, (_, at) => `P${at}`);

it("writes any number of rows, keeps a table without a successor, and says when a statement has failed", async () => {
  await new Query().createTable("Parts", COLUMNS);
  // The apostrophe shows that values are quoted, both when written and in the LIKE below.
  const rows = ids.map((Id) => ({ Id, Name: `O'Hara's ${Id}` }));
  await new Query().insertInto("Parts").columns(COLUMNS).values(rows).execute();
  // No table TEMP__Parts exists, so the renaming fails after Parts was dropped. The rows found
  // below prove that the drop was undone as well.
  await new Query().replaceTable("TEMP__Parts", "Parts");
  const found = new Query()
    .select(["Id", "Name"])
    .from("Parts")
    .where("Name")
    .like("O'Hara")
    .where("Id")
    .within(["P400"]);
  // The elements are evaluated from left to right, so `failed` is read only after the statement
  // has run.
  expect([await found.execute(), found.failed]).toEqual([[{ Id: "P400", Name: "O'Hara's P400" }], false]);
  const impossible = new Query().select("Colour").from("Parts");
  expect([await impossible.execute(), impossible.failed]).toEqual([[], true]);
});

it("runs the statements of one text in their order, whatever its values hold", async () => {
  // Splitting the text at every semicolon would cut this value in two.
  await new Query({ query: "CREATE TABLE Own (Name); INSERT INTO Own VALUES ('a; ''b'';');" }).execute();
  expect(await new Query({ query: "SELECT Name FROM Own;" }).execute()).toEqual([{ Name: "a; 'b';" }]);
});

it("asks for many ids in several statements, each with the same ids in all its conditions", () => {
  const query = new Query().select("Id").from("Parts").where("Id").batchWithinIds(ids).or("Parent").batchWithinIds(ids);
  const statements = query.q() as string[];
  expect(statements).toHaveLength(3);
  expect(statements[2]).toBe("SELECT Id FROM Parts WHERE Id IN ('P400') OR Parent IN ('P400')");
});
