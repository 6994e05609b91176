/*
 * Runs Root against a mocked event bus whose reads fail or succeed in a set order.
 */
import "#lib/framework";
import { expect, it, vi } from "vitest";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { Root } from "./root.ts";

vi.mock("#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus", () => ({ ask: vi.fn() }));
// The constructor of Root binds to the sync status, so the mock needs a bind.
vi.mock("#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service", () => ({
  explorerSync: () => ({ bind() {} }),
}));

it("has what the office has set up although one read fails, and keeps it when all do", async () => {
  const ibDisplayFields = [{ name: "Name" }];
  // The single answers are used up before the default one. The first refresh fails once and
  // succeeds on its second try, and both tries of the second refresh are rejected.
  vi.mocked(ask)
    .mockRejectedValue("The device is busy")
    .mockRejectedValueOnce("The device is busy")
    .mockResolvedValueOnce({ ibDisplayFields, state: {} });
  const model = new Root();
  await model.refresh();
  expect(model.ibDisplayFields).toEqual(ibDisplayFields);
  await model.refresh();
  expect(model.ibDisplayFields).toEqual(ibDisplayFields);
});
