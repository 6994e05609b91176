import { beforeAll, expect, it } from "vitest";
import type { Event } from "#lib/api";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { addOpenRecordRemoteId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { prepareToolkit } from "#toolkit/testing/page";
import { viewport } from "#toolkit/toolkit";
import { TreeHead } from "./tree-head.ts";

/**
 * Read when a request arrives, so a test can change it between two calls to imitate a sync.
 */
let listed: { Id: string; Name?: string }[];

beforeAll(() => {
  prepareToolkit();
  EventBus.getInstance().bind("ASTERWELL.FETCH_TOPLEVEL_ACCOUNTS", ({ data }: Event) => {
    (data as { responder: { result(rows: object[]): void } }).responder.result(listed);
  });
});

// The local id must be translated before the list is searched, or the head would fall back to the
// first customer, dairy.
it("stays with a new customer when a sync gives that one an id", async () => {
  listed = [{ Id: "dairy" }, { Id: "001_local_1_1" }];
  const head = TreeHead.create();
  head.accountId = "001_local_1_1";
  await head.findAccount(false);
  addOpenRecordRemoteId("001_local_1_1", "bakery");
  listed = [{ Id: "dairy" }, { Id: "bakery" }];
  expect(await head.findAccount(true)).toBe("bakery");
});

// Showing the account only unhides the button; the tap creates the entries, sorted by name with
// the nameless customer last.
it("lists customers when somebody asks for them, since some offices have thousands", async () => {
  listed = [{ Id: "deleted" }, { Id: "2", Name: "Mill" }, { Id: "1", Name: "Dairy" }];
  const head = TreeHead.create();
  viewport().add(head);
  await head.findAccount(false);
  head.showAccount(listed);
  const entries = () => Array.from(document.querySelectorAll("[role=menuitem]"), ({ textContent }) => textContent);
  expect(entries()).toEqual([]);
  head.element.querySelector<HTMLElement>(".explorer-accounts")!.click();
  expect(entries()).toEqual(["Dairy", "Mill", "(Acc) deleted"]);
});
