/*
 * Runs the machine search in a real browser, with the event bus answered by the test itself. Each
 * search is kept with a function that answers it, so the test can answer the second before the
 * first and check that the older result doesn't replace the newer. The same run checks which
 * columns are shown, how dates look, and what is announced when a machine is chosen.
 */
import { expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { AbstractApplication, type Event, EventDispatcher } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import type { SearchField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { InstalledBaseQuestion } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { prepareToolkit } from "#toolkit/testing/page";
import { takeCaptionsAsText, viewport } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import { IBSearch } from "./ib-search.ts";

const MACHINES = "ZAVAZ__Installed_Product__c";
/**
 * The number is the column's place, counted from 1 after sorting, not its sequence. Name has
 * sequence 2 but comes first, since Unknown__c with sequence 1 is dropped, so its key ends in 1.
 * Installed is the sixth column and Serviced the seventh.
 */
const NAME_KEY = `${MACHINES}_Name_1`;
const TIMES = {
  [`${MACHINES}_Installed_6`]: "2026-01-05",
  [`${MACHINES}_Serviced_7`]: "2026-03-02\u00a0\u00a0\u00a014:05:00",
};

function shown(fieldName: string, sequence: string, relatedObjectName?: string): SearchField {
  const displayType = relatedObjectName ? "REFERENCE" : "STRING";
  const kind = { expressionType: "SRCH_Object_Fields", fieldType: "Result" } as const;
  return { ...kind, objectName: MACHINES, fieldName, displayType, sequence, relatedObjectName };
}

/** The office only lets people see their own machines. */
const OWN: SearchField = {
  ...shown("OwnerId", "1", "User"),
  expressionType: "SRCH_Object_Prefilter_Criteria",
  operatorValue: "eq",
  operand: "KLOR.CurrentUser",
};

interface Asked {
  question: InstalledBaseQuestion;
  answer(names: string[]): void;
}

it("lets the technician type on while it searches, and shows what was asked for last", async () => {
  prepareToolkit();
  takeCaptionsAsText();
  DatetimeUtil.setDateFormat("DD.MM.YYYY");
  await page.viewport(390, 844);
  const handleNavigateBack = vi.fn();
  const announce = vi.fn();
  const application = { getRootContainer: () => ({ handleNavigateBack }), setPendingMessage: vi.fn(), announce };
  AbstractApplication.currentApp = Object.assign(new AbstractApplication(), application);
  // Machines are the only table on this device. Hence Phone, which is read through an account,
  // gets no column, while OwnerId keeps its column because users may still be known by name.
  const sync = { getObjectName: async () => [{ name: MACHINES }] };
  vi.spyOn(KLOR.getClient(), "getServiceInstance").mockReturnValue(sync as never);

  const asked: Asked[] = [];
  const bus = EventBus.getInstance();
  bus.bind("ASTERWELL.FETCH_CUSTOM_FIELD_NAME", ({ data }: Event) => {
    const { request, responder } = data as { request: { kConfigDict: SearchField[] }; responder: Responder };
    // A field without a label counts as unknown to the device, and the search must leave it out.
    const known = request.kConfigDict.filter(({ fieldName }) => fieldName !== "Unknown__c");
    responder.result(
      known.map(({ fieldName }) => ({ object_api_name: MACHINES, api_name: fieldName, label: `The ${fieldName}` })),
    );
  });
  bus.bind("ASTERWELL.SEACH_INSTALLBASE", ({ data }: Event) => {
    const { request, responder } = data as { request: InstalledBaseQuestion; responder: Responder };
    const answer = (names: string[]) =>
      responder.result(names.map((name) => ({ Id: name, [NAME_KEY]: name, ...TIMES })));
    asked.push({ question: request, answer });
  });
  const meta = Object.assign(new EventDispatcher(), {
    accountId: "dairy",
    advanceSearch: [
      { ...shown("Serial", "3"), displayType: undefined },
      shown("Unknown__c", "1"),
      shown("Name", "2"),
      shown("OwnerId", "5", "User"), // a stand-alone explorer has users only by name
      // the device has no table for this object
      { ...shown("Phone", "5"), lookupFieldAPIName: "Account__r", objectName2: "Account" },
      OWN,
      { ...shown("Installed", "6"), displayType: "DATE" },
      { ...shown("Serviced", "7"), displayType: "DATETIME" },
      ...["Capacity", "Condition"].map((name) => shown(name, "4")),
    ],
  }) as unknown as Metamodel;

  const screen = viewport().add<IBSearch>(IBSearch.create({ meta }));
  screen.hide();
  screen.handleFocus();
  screen.show();
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  const field = page.getByRole("searchbox");
  // Typed while the first search, started by opening the screen, is still unanswered. This proves
  // that the field isn't blocked meanwhile.
  await userEvent.keyboard("pump{Enter}"); // with a keyboard, the field has the focus from the start
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  // No Enter follows, so this must not cause a third search, yet the text has to survive the
  // results that arrive later.
  await userEvent.keyboard(" 2");
  expect(asked.map(({ question }) => question.text)).toEqual(["", "pump"]);
  expect(asked[1]!.question).toMatchObject({
    accountDetail: "dairy",
    searchCondition: "contains",
    referenceFilter: [{ operand: OWN.operand }],
  });

  asked[1]!.answer(["Dosing Pump"]);
  await expect.element(page.getByText("Dosing Pump")).toBeVisible();
  // The older search answers last and with one machine more. If it were shown, "Seal Kit" would
  // turn up among the cells.
  asked[0]!.answer(["Dosing Pump", "Seal Kit"]);
  // A wrong update would need a moment to reach the page, so the cells are read only after a
  // pause.
  await new Promise((resolve) => setTimeout(resolve, 50));
  const cells = [...document.querySelectorAll(".x-row [role=gridcell]")].map((cell) => cell.textContent?.trim());
  // The answer has values for three of the seven columns, and the blank cells are filtered out.
  // The run of three no-break spaces in the stored time has become a single space.
  expect(cells.filter(Boolean)).toEqual(["Dosing Pump", "05.01.2026", "02.03.2026 14:05"]);
  const heads = [...document.querySelectorAll("[role=columnheader]")];
  // Capacity and Condition share sequence 4 and keep the order in which they were listed, as
  // sorting is stable. The prefilter on the owner adds no column of its own.
  expect(heads.map((head) => head.textContent)).toEqual([
    "The Name",
    "The Serial",
    "The Capacity",
    "The Condition",
    "The OwnerId",
    "The Installed",
    "The Serviced",
  ]);
  // even on a phone, names are wide enough to tell machines apart
  expect(heads[0]!.getBoundingClientRect().width).toBeGreaterThan(150);
  await expect.element(field).toHaveValue("pump 2");

  // The message must still name "dairy", the account for which the machine was found, and not the
  // one that is current when it is chosen.
  meta.accountId = "clinic"; // another customer's tree has been loaded meanwhile
  await userEvent.keyboard("{ArrowDown}{Enter}");
  const message = { action: "VIEW", recordIds: ["Dosing Pump"], accountId: "dairy", focused: true };
  expect(announce).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(message));
  expect(handleNavigateBack).toHaveBeenCalledOnce();
});

interface Responder {
  result(answer: unknown): void;
}
