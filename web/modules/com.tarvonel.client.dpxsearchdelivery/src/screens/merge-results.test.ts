/*
 * Checks how mergeResults combines the two sources for the searched objects that the device has
 * answered for.
 */
import { expect, it } from "vitest";
import { mergeResults } from "./merge-results.ts";

const local = (object: string, ...ids: string[]) => ({
  MapStringMap: ids.map((id) => ({ id, valueMap: [] })),
  stringMap: [{ key: "SEARCH_OBJECT_ID", value: object }],
  totalCount: ids.length,
});
const online = (object: string, ...ids: string[]) => ({
  ...local(object),
  MapStringMap: ids.map((Id) => ({ Id, valueMap: [] })),
});

it("puts what only the server has behind what the device has, object by object, while there is room", () => {
  const answers = [online("orders", "b", "c", "d"), undefined, {}, online("unknown", "e")];
  // With room for 3, a and b leave one place: b is known already, c fills it, and d is cut off.
  const merged = mergeResults(answers, [local("orders", "a", "b"), local("machines")], 3);
  expect(merged).toMatchObject([
    { MapStringMap: [{ id: "a" }, { id: "b" }, { Id: "c" }], totalCount: 2 },
    { MapStringMap: [], totalCount: 0 },
  ]);
});
