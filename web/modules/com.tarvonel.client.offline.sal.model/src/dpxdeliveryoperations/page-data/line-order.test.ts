/*
 * Checks the order of lines in both forms: `sortLines`, which sorts records in place, and
 * `orderOfLines`, which writes an SQL clause. The clause is compared as text and not run against a
 * database.
 */
import { expect, it } from "vitest";
import { sql } from "#lib/utils/sql";
import { DataRecord, FieldSet, wrap } from "#modules/com.tarvonel.client.data/src/impl";
import { inAlphabet } from "../../utils/alphabetical-order.ts";
import type { SortEntry } from "../process-components.ts";
import { orderOfLines, sortLines } from "./line-order.ts";

/**
 * A `null` direction gets through to the entry, because the default replaces only `undefined`.
 */
const by = (fieldAPIName: string, sortingOrder: string | null = "ASC", dataType = "STRING"): SortEntry => ({
  queryField: fieldAPIName,
  fieldAPIName,
  sortingOrder,
  dataType,
});

// The data type decides how texts compare: "9" comes before "10" as a DOUBLE but after it as a
// STRING. Among numbers an empty text counts as 0, so it lands between -1 and 9, and next to "0"
// it keeps its place.
it.each<[string, SortEntry[], unknown[], unknown[]]>([
  ["what is shown", [by("A")], [wrap("A", "b"), "c", wrap("A", "a"), "", null], ["", null, "a", "b", "c"]],
  ["the other way round", [by("A", "DESC")], ["a", "c", "b"], ["c", "b", "a"]],
  ["a direction in small letters", [by("A", "asc")], ["b", "a"], ["a", "b"]],
  ["a direction that the office has left out", [by("A", null)], ["b", "a"], ["a", "b"]],
  ["the alphabet", [by("A")], ["Zange", "Öl", "Band", "axle"], ["axle", "Band", "Öl", "Zange"]],
  ["numbers", [by("A", "ASC", "currency")], [10, 9, "", -1], [-1, "", 9, 10]],
  ["texts that are numbers", [by("A", "ASC", "DOUBLE")], ["10", "9", "0", ""], ["0", "", "9", "10"]],
  ["texts that only look like numbers", [by("A")], ["9", "10"], ["10", "9"]],
  ["nothing", [], ["b", "a"], ["b", "a"]],
])("sorts lines by %s", (_, entries, values, expected) => {
  const lines = values.map((A) => new DataRecord({ A }, "Line"));
  sortLines(lines, entries);
  // Takes wrapped values out of their `fieldvalue`; plain ones, `null` included, fall through to
  // `A` itself.
  expect(lines.map(({ A }) => (A as { fieldvalue?: { value: unknown } })?.fieldvalue?.value ?? A)).toEqual(expected);
});

it("sorts by the next field what the first leaves open, and a price counts before a name", () => {
  const lines = [
    { Price: 5, Name: "b" },
    { Price: 5, Name: "a" },
    { Price: 3, Name: "c" },
  ].map((line) => new DataRecord(line, "Line"));
  // Price 3 puts "c" first although its name is last; the two lines at 5 are then ordered by name.
  sortLines(lines, [by("Price", "ASC", "CURRENCY"), by("Name")]);
  expect(lines.map(({ Name }) => Name)).toEqual(["c", "a", "b"]);
});

// An empty `Name` ranks above all numbers, so it is last ascending and first descending. In the
// other fields tested above, empty text comes first when ascending.
it("keeps lines that have no number yet behind the others, where the org will number them", () => {
  const order = (direction: string) => {
    const lines = ["", "WD-2", "WD-1"].map((Name) => new DataRecord({ Name }, "Line"));
    sortLines(lines, [by("Name", direction)]);
    return lines.map(({ Name }) => Name);
  };
  expect(order("ASC")).toEqual(["WD-1", "WD-2", ""]);
  expect(order("DESC")).toEqual(["", "WD-2", "WD-1"]);
});

it("names columns of lines and of what they refer to, and nothing else", () => {
  const product = { name: "Part", type: "reference", relationshipName: "Part__r", referenceTo: ["Product2"] };
  const fields = new FieldSet([{ name: "Name" }, product], "Line");
  // Whitespace is collapsed so that the layout of the SQL doesn't matter, and a missing clause
  // becomes the text "undefined".
  const order = (...entries: SortEntry[]) => String(orderOfLines(entries, fields)).replace(/\s+/g, " ");
  const name = sql`(SELECT referred.\`Name\`\`\` FROM \`Product2\` AS referred WHERE referred.Id = MAIN.\`Part\`)`;
  // A direction other than "desc" in any case becomes ASC, so its text never reaches the clause,
  // and a backtick in a name is doubled. The comparison with '' yields 0 or 1, which puts
  // unnumbered lines last.
  expect(order(by("Name", "DESC; DROP TABLE Account"), by("Part__r.Name`", "desc"))).toBe(
    `ORDER BY MAIN.\`Name\` = '' ASC, ${inAlphabet(sql`MAIN.\`Name\``)} ASC, ${inAlphabet(name)} DESC`,
  );
  // Unknown fields, unknown or empty relationships and entries without a field are dropped; when
  // none is left, there is no clause at all.
  expect(order(by("Missing"), by("Missing__r.Name"), by(".Name"), {})).toBe("undefined");
});
