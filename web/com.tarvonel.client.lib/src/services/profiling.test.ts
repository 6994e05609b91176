import { afterEach, expect, it } from "vitest";
import { KLOR } from "#lib/framework";

const profiling = KLOR.getProfilingService();
const names = (entries: { name: string }[]) => entries.map(({ name }) => name);

afterEach(() => {
  profiling.clearMeasure().clearMarks();
  profiling.clearServerEntries();
});

it("measures what was begun, and finds it by each part of its name", () => {
  profiling.begin("price_book", "manifest", "load");
  profiling.end("price_book", "manifest", "load");
  profiling.end("tasks", "manifest", "load");
  expect(profiling.begin(7 as never)).toBe(false);

  const measured = ["load_manifest_price_book"];
  expect(names(profiling.getEntriesByType("measure"))).toEqual(measured);
  expect(names(profiling.getMeasureDataByName("price_book"))).toEqual(measured);
  expect(names(profiling.getMeasureDataByText("load_manifest"))).toEqual(measured);
  expect(profiling.getMeasureEntryTypes()).toEqual([{ action: "load", type: "manifest" }]);
  expect(profiling.getEntriesByType("mark")).toEqual([]);
});

it("keeps what the server reports beside its own, unless there is more to it", () => {
  const entry = { reqtype: "SQL", name: "tasks", begintime: "2026-1-2T9:03:05.250Z", endtime: "2026-1-2T9:03:06.500Z" };
  expect(profiling.addServerEntry({ ...entry, user: "Ann" } as never)).toBe(false);
  profiling.addServerEntry(entry);
  const startTime = new Date(2026, 0, 2, 9, 3, 5, 250).getTime() - performance.timeOrigin;
  expect(profiling.getEntriesByType("sql")).toEqual([
    { rawdata: entry, entryType: "sql", name: "tasks", startTime, duration: 1250 },
  ]);
});
