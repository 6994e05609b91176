import { expect, it } from "vitest";
import type { Event } from "#lib/api";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { addOpenRecordRemoteId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { prepareToolkit } from "#toolkit/testing/page";
import { TreeHead } from "./tree-head.ts";

it("stays with a new customer when a sync gives that one an id", async () => {
  prepareToolkit();
  let listed = ["dairy", "001_local_1_1"];
  EventBus.getInstance().bind("ASTERWELL.FETCH_TOPLEVEL_ACCOUNTS", ({ data }: Event) => {
    (data as { responder: { result(rows: object[]): void } }).responder.result(listed.map((Id) => ({ Id })));
  });
  const head = TreeHead.create();
  head.accountId = "001_local_1_1";
  await head.findAccount(false);
  addOpenRecordRemoteId("001_local_1_1", "bakery");
  listed = ["dairy", "bakery"];
  expect(await head.findAccount(true)).toBe("bakery");
});
