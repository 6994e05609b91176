/*
 * Plays through the conflict screen in a browser with a stub application and canned answers on the
 * event bus. The first save is refused, so the choice has to be made again, and the second is
 * accepted and starts a sync. Afterwards the screen is opened anew to follow the link from a
 * conflict to its machine.
 */
import { expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { AbstractApplication, type Event } from "#lib/api";
import { Service } from "#lib/core";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, packageName } from "#lib/utils";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { Translation } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import {
  CLOSED,
  inTechniciansLanguage,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";

import { prepareToolkit } from "#toolkit/testing/page";
import { addStyles } from "#toolkit/theme/styles";
import { takeCaptionsAsText } from "#toolkit/toolkit";
import dialogs from "../root/dialogs.css?inline";
import { Conflict } from "./conflict.ts";

/**
 * One conflict with disputed fields, one failed insert without a record, and one failed update
 * that already has a decision. The angle brackets in the first name show that it appears as text
 * and isn't read as markup.
 */
const CONFLICTS = [
  {
    Id: "a0I1",
    Type: "conflict",
    CreatedDate: "2027-01-05T08:00:00.000Z",
    Operation: "update",
    Message: "Conflict: Record modified online",
    Action: "",
    ObjectName: "Machine",
    record: { Name: "FM-20 <No. 1003>", [packageName("Company__c")]: "clinic", Site: "hall", Installed: "2026-01-05" },
    disputed: { Site: "yard", Installed: "" },
  },
  { Id: "a0S1", Type: "error", Operation: "insert", Message: "Required field missing: Account", Action: "" },
  {
    Id: "a0S2",
    Type: "error",
    Operation: "update",
    Message: `Conflict: Record modified online; ${CLOSED} City "Oslo"`,
    Action: "CLIENT_OVERRIDE",
    record: { Name: "Hall" },
  },
];

it("keeps what the technician decides about each record", async () => {
  prepareToolkit();
  takeCaptionsAsText();
  addStyles(dialogs);
  const handleIncrementalSync = vi.fn();
  const home = {};
  const root = { handleIncrementalSync, selectTreeNode: async () => false, home, setActiveItem: vi.fn() };
  const announce = vi.fn();
  AbstractApplication.currentApp = Object.assign(new AbstractApplication(), {
    getRootContainer: () => root,
    announce,
    blockUI: vi.fn(),
    unblockUI: vi.fn(),
  });
  const saved = vi.fn(() => true).mockReturnValueOnce(false); // a sync has changed a question since
  // Answers a request at once through the responder that came with it.
  const answer = (name: string, reply: (request: object) => unknown) =>
    EventBus.getInstance().bind(name, ({ data }: Event) => {
      const { request, responder } = data as { request: object; responder: { result(answer: unknown): void } };
      responder.result(reply(request));
    });
  answer("ASTERWELL.GET_SYNC_CONFLICTS", () => CONFLICTS);
  answer("ASTERWELL.UPDATE_SYNC_CONFLICTS", saved);
  // The name is the id in capitals, so "HALL" on the screen proves that the reference "hall" was
  // looked up and not shown as it is stored.
  answer("ASTERWELL.GET_RECORDS", (search) => [{ Name: (search as { id: string }).id.toUpperCase() }]);
  const fields = [
    { name: "Site", label: "Location", type: "reference" },
    { name: "Name", label: "Name" },
    { name: "Installed", label: "Date Installed", type: "date" },
  ];
  // Gives the labels and types of the disputed fields. The type decides how a value is shown: the
  // date 2026-01-05 becomes 05.01.2026 with the format set below, and an empty one stays empty.
  class Sync {
    getSObjectInfo = async () => ({ fields });
  }
  KLOR.Package("testing").Class("Sync", Sync);
  KLOR.getClient().registerService(
    new Service(undefined as never, "com.tarvonel.client.asterwell.sync", "testing.Sync"),
  );
  DatetimeUtil.setDateFormat("DD.MM.YYYY");
  // Only these two parts have a translation. The third message must therefore be translated piece
  // by piece around the semicolon, with the quoted city left alone.
  globalThis.$TR = Object.assign(new Translation(), {
    [inTechniciansLanguage(CLOSED)]: "Gesperrt:",
    "Conflict: Record modified online": "Konflikt",
  });
  // Not awaited yet, since the promise is settled only after the retry further down.
  const ended = new Conflict().show();
  await expect.element(page.getByText("FM-20 <No. 1003>")).toBeVisible();
  await expect.element(page.getByText('Konflikt; Gesperrt: City "Oslo"')).toBeVisible();
  await expect.element(page.getByText('Location: you typed "HALL", the office has "YARD"')).toBeVisible();
  await expect.element(page.getByText('Date Installed: you typed "05.01.2026", the office has ""')).toBeVisible();
  const actions = page.getByRole("combobox", { name: "Action" });
  // The second field belongs to the failed insert, the only one of the three that offers "Delete
  // record".
  await userEvent.click(actions.nth(1));
  await userEvent.click(page.getByText("Delete record"));
  const retry = page.getByRole("button", { name: "Retry" });
  await userEvent.click(retry);
  await expect.poll(() => saved.mock.calls.length).toBe(1);
  // The refused save has dropped the choice, and no sync may start from it.
  await expect.element(actions.nth(1)).not.toHaveValue("Delete record");
  expect(handleIncrementalSync).not.toHaveBeenCalled();
  await userEvent.click(actions.nth(1));
  await userEvent.click(page.getByText("Delete record"));
  await userEvent.click(retry);
  await ended;
  expect(handleIncrementalSync).toHaveBeenCalled();
  const { Id, Type, CreatedDate, disputed } = CONFLICTS[0]!;
  // The undecided conflict is saved too, with its empty action, and the decision that the third
  // one came with is kept. Message, Operation and record are not sent back.
  expect(saved).toHaveBeenCalledWith({
    records: [
      { Id, Type, CreatedDate, disputed, Action: "" },
      { Id: "a0S1", Type: "error", Action: "CLIENT_DELETE" },
      { Id: "a0S2", Type: "error", Action: "CLIENT_OVERRIDE" },
    ],
  });

  void new Conflict().show();
  await userEvent.click(page.getByText("FM-20 <No. 1003>")); // a machine of another customer
  // The stubbed selectTreeNode returns false, as for a machine outside the shown tree, so the
  // machine is announced together with its customer, taken from the record's company field.
  await expect.poll(() => announce.mock.lastCall?.[0]).toMatchObject({ recordIds: ["a0I1"], accountId: "clinic" });
  expect(root.setActiveItem).toHaveBeenCalledWith(home);
});
