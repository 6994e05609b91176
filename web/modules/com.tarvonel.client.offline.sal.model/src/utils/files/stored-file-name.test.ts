/*
 * Checks that the JavaScript and SQL versions of a stored file's name agree.
 */
import { expect, it } from "vitest";
import { sql } from "#lib/utils/sql";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { storedFileName, storedFileNameSql } from "./stored-file-name.ts";

const { device } = await startDevice();

it("keeps a file of the server under a name that every system can store, as the database does", async () => {
  await device.open();
  const [id, name] = ["00P1", `../Report 10:30?\u0007 <a\\b>|"*Übergabe.pdf`];
  // Each forbidden character becomes one underscore, so `>|"*` gives four; the dots of `../` stay,
  // but without their slash.
  const stored = "00P1_.._Report 10_30__ _a_b____Übergabe.pdf";
  const query = `SELECT ${storedFileNameSql(sql`${id}`, sql`${name}`)} AS stored`;
  expect([storedFileName(id, name), device.read(query)]).toEqual([stored, [{ stored }]]);
});
