/*
 * Checks that getRecord follows the action passed to it rather than the one its provider was built
 * with. The chosen node is a location, which doesn't match the provider's own Account address, so
 * the source has to be found through the argument.
 */
import { expect, it } from "vitest";
import type { Event } from "#lib/api";
import { packageName } from "#lib/utils";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { prepareToolkit } from "#toolkit/testing/page";
import { nodeOf } from "../ui/ibtree/node.ts";
import { CustomActionProvider } from "./custom-action.ts";

const opening = (sourceObjectName: string) => {
  const customUrls = { name: "Map", sourceObjectName, targetURL: "https://office.example" };
  return { name: "Map", action: "Map", actionType: "customurl" as const, customUrls };
};

it("reads the record of which another action's address tells", async () => {
  prepareToolkit();
  // Answers with the request itself, so the value compared below is the very question that
  // getRecord put on the bus.
  EventBus.getInstance().bind("ASTERWELL.GET_PAGEDATA", ({ data }: Event) => {
    const { request, responder } = data as { request: object; responder: { result(answer: object): void } };
    responder.result(request);
  });
  const ofCustomer = new CustomActionProvider(opening("Account"));
  ofCustomer.setContext([nodeOf({ Id: "hall" }, "LOCATION")]);
  const site = packageName("Site__c");
  expect(await ofCustomer.getRecord(opening(site))).toEqual({ objectName: site, id: "hall" });
});
