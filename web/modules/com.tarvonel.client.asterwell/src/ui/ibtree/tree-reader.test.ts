import { expect, it } from "vitest";
import "#lib/framework";
import type { Event } from "#lib/api";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { InstalledBase } from "./installed-base.ts";
import { nodeOf } from "./node.ts";
import { TreeReader } from "./tree-reader.ts";

it("comes to an end where a machine is said to be part of itself", async () => {
  const pump = { Id: "pump", Name: "Pump", hasChild: 1 };
  EventBus.getInstance().bind("ASTERWELL.GET_MORE_IBS", ({ data }: Event) => {
    (data as { responder: { result(rows: object[]): void } }).responder.result([pump]);
  });
  const tree = new InstalledBase();
  const node = nodeOf(pump, "IB");
  tree.replace([node], []);
  await new TreeReader(tree, { isOpen: () => true, filters: () => [] }).fill(node);
  expect(node).toMatchObject({ children: [], hasUnreadParts: false });
});
