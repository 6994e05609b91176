/*
 * Checks how execAskedQuery fills a quoted place with one value or a list, and how it finds a
 * callback by name in the context. Both queries run against three accounts on a test device.
 */
import { expect, it, onTestFinished } from "vitest";
import { TestDevice } from "../testing/device.ts";
import { execAskedQuery } from "./query.ts";

it("fills places in quotes with whatever values hold, and calls back by name", async () => {
  const device = await TestDevice.start();
  onTestFinished(() => device.stop());
  device.fill("Account", [
    { Id: "001A", Name: "O'Neil {{Id}}" },
    { Id: "001B", Name: "Eve" },
    { Id: "001C", Name: "Ada" },
  ]);
  const context = {
    heard: [] as unknown[],
    // Needs the context as its receiver, because it collects what it hears in the context's own
    // list.
    note(state: unknown, { type }: { type: string }) {
      this.heard.push([state, type]);
    },
  };
  const find = (column: string, queryParams: object) =>
    execAskedQuery({
      query: `SELECT Id FROM Account WHERE ${column} IN ('{{wanted}}') ORDER BY Id`,
      queryParams: { ...queryParams },
      context,
      onSuccess: "note",
      state: column,
    });
  // The quote and the braces belong to the name, so they must neither end the SQL text nor count
  // as another place to fill.
  expect(await find("Name", { wanted: "O'Neil {{Id}}" })).toEqual([{ Id: "001A" }]);
  expect(await find("Id", { wanted: ["001B", "001C"] })).toEqual([{ Id: "001B" }, { Id: "001C" }]);
  // Gives callbacks that are still queued a turn before the list is compared.
  await Promise.resolve();
  expect(context.heard).toEqual([
    ["Name", "REQUEST_COMPLETED"],
    ["Id", "REQUEST_COMPLETED"],
  ]);
});
