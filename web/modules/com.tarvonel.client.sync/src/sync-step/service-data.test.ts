/*
 * Feeds replies of different shapes to serviceDataToObject, from nothing at all to JSON text, and
 * compares the plain object that comes out.
 */
import { expect, it } from "vitest";
import { serviceDataToObject } from "./service-data.ts";

/**
 * The value names the object, so the content is stored under Account and the key Object_Name is
 * dropped.
 */
const part = (ids: string) => ({ key: "Object_Name", value: "Account", valueMap: [{ key: "Fields", value: ids }] });

// When an object comes in parts, the last part wins under the plain name, and the name with an
// underscore collects them all.
it.each<[string, unknown, unknown]>([
  ["nothing", null, {}],
  ["an entry without a key", { valueMap: [{ values: ["a"] }] }, { 0: ["a"] }],
  [
    "an object beside a plain value",
    { valueMap: [{ key: "LAST_SYNC", value: "10:00" }, part("[1]")] },
    { LAST_SYNC: "10:00", Account: { Fields: "[1]" } },
  ],
  [
    "an object in three parts",
    { valueMap: [part("[1]"), part("[2]"), part("[3]")] },
    { Account: { Fields: "[3]", Fields_: ["[1]", "[2]", "[3]"] } },
  ],
  [
    "an object whose second part has further ids",
    { valueMap: [["1", "2"], ["3"]].map((ids) => ({ ...part(""), valueMap: [{ key: "Id", values: ids }] })) },
    { Account: { Id: ["3"], Id_: [["1", "2"], ["3"]] } },
  ],
  [
    "a key twice",
    {
      valueMap: [
        { key: "A", value: "1" },
        { key: "A", value: "2" },
      ],
    },
    { A: ["1", "2"] },
  ],
  ["JSON text", '{"valueMap":[{"key":"A","values":[]}]}', { A: [] }],
])("reads %s", (_, reply, data) => expect(serviceDataToObject(reply)).toEqual(data));
