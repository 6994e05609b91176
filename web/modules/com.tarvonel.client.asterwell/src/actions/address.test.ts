/*
 * Feeds addressFor a table of configured addresses and compares the complete result. The rows
 * share one record and one set of words, so changing either shifts the expected text of several
 * rows. They pin down when a scheme is added, where parameters go relative to a fragment, and how
 * values are encoded.
 */
import { expect, it } from "vitest";
import { addressFor } from "./address.ts";

const words = {
  "KLOR.GEARLENSWORKORDERID": "",
  "KLOR.USERNAME": "tech@demo.example",
  "KLOR.DATAACCESSAPIKEY": "k&y",
};
/**
 * The zero has to survive as w=0, while the null Serial and the absent field No both end as empty
 * values.
 */
const record = { Name: "Pump & seal", Wear: 0, Serial: null };

const field = (name: string, value: string) => ({ name, parameterType: "Field Name" as const, value });
const value = (name: string, value: string) => ({ name, parameterType: "Value" as const, value });

it.each([
  ["parts.example/pump", [], "parts.example/pump"],
  ["parts.example", [field("the name", "Name")], "http://parts.example?the%20name=Pump%20%26%20seal"],
  ["app://x", [field("w", "Wear"), field("s", "Serial"), field("n", "No")], "app://x?w=0&s=&n="],
  ["x:find?a=1", [field("w", "Wear")], "x:find?a=1&w=0"],
  ["x.example/?a=1#/find", [field("w", "Wear")], "http://x.example/?a=1#/find?w=0"],
  ["x.example/?a=1#parts", [field("w", "Wear")], "http://x.example/?a=1&w=0#parts"],
  ["", [field("w", "Wear")], ""], // nothing to open
  ["x:", [value("u", "klor.UserName"), value("k", "KLOR.DATAACCESSAPIKEY")], "x:?u=tech%40demo.example&k=k%26y"],
  ["x:", [value("o", "KLOR.GEARLENSWORKORDERID"), value("v", "toString")], "x:?o=&v=toString"],
])("opens %s with what it says of the record", (targetURL, urlParameters, address) => {
  const definition = { name: "A", sourceObjectName: "Account", targetURL, urlParameters };
  expect(addressFor(definition, record, words)).toBe(address);
});
