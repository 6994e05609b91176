import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import { AbstractApplication, type Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { nameWidgets } from "#modules/com.tarvonel.client.asterwell.ui.components/src/vocabulary";
import { addOpenRecordRemoteId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { clearScreen, prepareToolkit } from "#toolkit/testing/page";
import { viewport } from "#toolkit/toolkit";
import type { IBNode } from "../ibtree/node.ts";
import { RecordDetails } from "./record-details.ts";

const PAYLOAD = "ZAVAZ__SM_Attr_Payload__c";
const TEMPLATE = "ZAVAZ__SM_Template_Json__c";

interface Responder {
  result(answer: unknown): void;
  fault(reason: unknown): void;
}

/**
 * Id and text are the same, so find can build values from the id, and the entries in attached and
 * written show at once which machine they belong to.
 */
const [filler, pump] = ["Filler", "Pump"].map((text) => ({ id: text, recordId: text, text })) as [IBNode, IBNode];
const showQuickMessage = vi.fn();
/** Requests that haven't been answered yet. */
const waiting: Responder[] = [];
/** The stored attributes of a machine. */
const find = vi.fn<(machine: string) => unknown>();
/**
 * The ids of machines for which a template was to be stored as their own attributes, noted on
 * request and not on success.
 */
const attached: string[] = [];
/**
 * One entry for each update: the machine, then the values of the first section in the order of
 * payloadOf.
 */
const written: [machine: string, ...values: unknown[]][] = [];
const payloads: string[] = [];
/** The technician's rights for attributes and for their history. */
const rights = [{}, {}];

/**
 * Builds a payload whose first section takes its values by position, so payloadOf("Old", "Oil")
 * fills Picklist and Text and leaves out the other two. Picklist has no widget, which shows that a
 * value without a field survives a save. The two sections without a list must not keep the first
 * from being shown.
 */
const payloadOf = (...values: unknown[]) => {
  const formats = ["Picklist", "Text", "boolean", "NUMBER"];
  const technicalAttributes = values.map((defaultValue, index) => {
    return { label: formats[index], unit: "", format: formats[index], defaultValue, note: "kept" };
  });
  return JSON.stringify({
    fields: [
      { title: "Operation", technicalAttributes },
      { title: "Empty", technicalAttributes: null },
      { title: "Empty, too" },
    ],
  });
};
/**
 * Reads the values back from a saved payload. It also checks the note, a member that the screen
 * doesn't know and has to hand back unchanged.
 */
const valuesIn = (payload: string) => {
  const { technicalAttributes } = JSON.parse(payload).fields[0];
  expect(technicalAttributes[0].note).toBe("kept");
  return technicalAttributes.map(({ defaultValue }: { defaultValue: unknown }) => defaultValue);
};

// The handlers are bound once for the whole run, so they look up find and rights at each request
// instead of taking a copy.
beforeAll(() => {
  prepareToolkit();
  nameWidgets();
  KLOR.OrgNamespace = "ZAVAZ";
  AbstractApplication.currentApp = Object.assign(new AbstractApplication(), { showQuickMessage });
  const on = (name: string, take: (request: never, responder: Responder) => void) =>
    EventBus.getInstance().bind(name, ({ data }: Event) => {
      const { request, responder } = data as { request: never; responder: Responder };
      take(request, responder);
    });
  // The object name decides whose rights are given: those at 1 for the history, those at 0 for the
  // attributes themselves.
  on("ASTERWELL.GET_PAGELAYOUT", ({ objectName }: { objectName: string }, responder) => {
    responder.result({ DescribeResult: { fields: [], ...rights[objectName.includes("History") ? 1 : 0] } });
  });
  on("ASTERWELL.FIND_TA_TEMPLATE_FOR_SELECTD_IB", ({ selectedIB }: { selectedIB: IBNode }, responder) => {
    responder.result(find(selectedIB.id));
  });
  on(
    "ASTERWELL.SAVE_TA_TEMPLATE_INSTANCE_FOR_SELECTD_IB",
    ({ selectedIBNode }: { selectedIBNode: IBNode }, responder) => {
      attached.push(selectedIBNode.id);
      waiting.push(responder);
    },
  );
  on("ASTERWELL.UPDATE_TA_TEMPLATE_FOR_SELECTD_IB", (request: never, responder) => {
    const { selectedIBNode, data } = request as { selectedIBNode: IBNode; data: Record<string, string> };
    // A machine that began with a template may be saved under the template's column, so that is
    // looked for first and the payload's own column second.
    payloads.push(data[TEMPLATE] ?? data[PAYLOAD]!);
    written.push([selectedIBNode.id, ...valuesIn(payloads.at(-1)!)]);
    waiting.push(responder);
  });
});
// Both rights become unrestricted again. The list of payloads isn't emptied, so tests look only at
// its last entry.
afterEach(() => {
  clearScreen();
  attached.length = written.length = waiting.length = 0;
  rights.fill({});
});

const stored = (payload: string) => ({
  IbAttributesTemplateInstance: [{ Id: "1", [PAYLOAD]: payload }],
  IbAttributesHistory: [],
});
const showDetails = () => viewport().add<RecordDetails>(RecordDetails.create());
/**
 * Waits for a save to arrive before answering the oldest one, since a save is sent some time after
 * the edit that caused it.
 */
const answerNext = async () => {
  await vi.waitFor(() => expect(waiting).not.toEqual([]));
  waiting.shift()!.result({});
};

it("gives no machine the attributes that were found for another", async () => {
  find.mockImplementation((machine) => [{ Id: "template", [TEMPLATE]: payloadOf("", machine) }]);
  const details = showDetails();
  // Not awaited on purpose: the second call changes the chosen machine while the first is still
  // reading, and the first must then neither show nor store what it found.
  void details.showMachine(filler);
  await details.showMachine(pump);
  await expect.element(page.getByLabelText("Text")).toHaveValue("Pump");
  expect(attached).toEqual(["Pump"]);
  await answerNext();
});

// The box goes from true to false and back, and the number from 4.20 to 4.25, all while the
// template is still being stored. The edits therefore gather and go out as one update with the
// last value of each.
it("stores all changes in their order, also what stands in a field that nobody has left", async () => {
  find.mockImplementation((machine) => [{ Id: "template", [TEMPLATE]: payloadOf("Old", machine, "true", "4.20") }]);
  const details = showDetails();
  await details.showMachine(filler);
  const box = page.getByLabelText("boolean");
  await userEvent.click(box);
  await userEvent.click(box);
  await userEvent.fill(page.getByLabelText("NUMBER"), "4.25");
  // A number field would otherwise step the value here. 4.25 has to stay as it was typed.
  await userEvent.keyboard("{ArrowUp}");
  // The number field still has the focus, so its edit is only taken because the screen turns to
  // another machine. The promise is awaited after the answers, as reading the pump has to wait for
  // the filler's saves.
  const shown = details.showMachine(pump);
  expect(written).toEqual([]); // the template hasn't been stored yet
  find.mockReturnValue(stored(payloadOf("Old", "Filler", "true", "4.20")));
  await answerNext();
  await answerNext();
  await shown;
  expect(written).toEqual([["Filler", "Old", "Filler", true, 4.25]]);
});

// The sync changes Picklist to New and NUMBER to 2 after the screen was filled. The first save
// fails, so Grease stays pending and is written together with the box, over the values read anew:
// New, Grease, true, 2.
it("leaves what a sync has brought meanwhile, and stores with the next change what could not be stored", async () => {
  find.mockReturnValue(stored(payloadOf("Old", "Oil", "false", "1")));
  const details = showDetails();
  await details.showMachine(filler);
  find.mockReturnValue(stored(payloadOf("New", "Oil", "false", "2")));
  await userEvent.fill(page.getByLabelText("Text"), "Grease");
  await userEvent.tab();
  await vi.waitFor(() => expect(waiting).toHaveLength(1));
  waiting.shift()!.fault("The device is full");
  await vi.waitFor(() => expect(showQuickMessage).toHaveBeenCalledOnce());
  await userEvent.click(page.getByLabelText("boolean"));
  await answerNext();
  expect(written.at(-1)).toEqual(["Filler", "New", "Grease", true, "2"]);
  // Nothing is pending any more and the focus is on a checkbox, which doesn't count as typing, so
  // the 3 may replace the fields.
  find.mockReturnValue(stored(payloadOf("New", "Grease", true, "3")));
  await details.showMachine(filler); // as happens after a sync
  await expect.element(page.getByLabelText("NUMBER")).toHaveValue("3");
});

// Both ids lead to the same machine once the remote id is registered. The field must then stay in
// place with its focus, so that the y lands behind Oil.
it("lets the technician type on when a sync gives the new machine its id", async () => {
  const [made, sent] = ["a0I_local_1_1", "a0I1"].map((id) => ({ id, recordId: id, text: "Press" })) as [IBNode, IBNode];
  find.mockReturnValue(stored(payloadOf("", "Oil")));
  const details = showDetails();
  await details.showMachine(made);
  await userEvent.click(page.getByLabelText("Text"));
  addOpenRecordRemoteId(made.id, sent.id);
  await details.showMachine(sent);
  await userEvent.keyboard("y");
  await expect.element(page.getByLabelText("Text")).toHaveValue("Oily");
  await userEvent.tab();
  await answerNext();
});

// The same label stands in several sections, so neither the label nor the position alone finds the
// place. Outlet is second on the screen but third in the new template, and 80 has to go there.
it("puts a value where it was measured, also when the office has changed the template meanwhile, or says that it can't", async () => {
  const sections = (...titles: string[]) => {
    const fields = titles.map((title) => {
      return { title, technicalAttributes: [{ label: "Heat", format: "text", defaultValue: title, note: "kept" }] };
    });
    return stored(JSON.stringify({ fields }));
  };
  const heatOf = (section: number) => page.getByLabelText("Heat").nth(section);
  const heats = (payload: string) =>
    JSON.parse(payload).fields.map((section: { technicalAttributes: { defaultValue: string }[] }) => {
      return section.technicalAttributes[0]!.defaultValue;
    });
  find.mockReturnValue(sections("Inlet", "Outlet"));
  await showDetails().showMachine(filler);
  find.mockReturnValue(sections("Motor", "Inlet", "Outlet"));
  await userEvent.fill(heatOf(1), "80");
  await userEvent.tab();
  await answerNext();
  expect(heats(payloads.at(-1)!)).toEqual(["Motor", "Inlet", "80"]);
  // Now Outlet is gone, and 90 has no place. The update still goes out, without the value, and the
  // technician gets a message.
  find.mockReturnValue(sections("Inlet"));
  // Earlier tests have shown messages too, and the count below must start at zero.
  showQuickMessage.mockClear();
  await userEvent.fill(heatOf(1), "90");
  await userEvent.tab();
  await answerNext();
  await vi.waitFor(() => expect(showQuickMessage).toHaveBeenCalledOnce());
  expect(heats(payloads.at(-1)!)).toEqual(["Inlet"]);
});

// The four fail at different points: the text can't be parsed, fields is missing, fields is text,
// and a section's attributes are an object instead of a list.
it.each(["no JSON", "{}", '{"fields":""}', '{"fields":[{"technicalAttributes":{}}]}'])(
  "leaves attributes alone that can't be read: %s",
  async (payload) => {
    find.mockReturnValue(stored(payload));
    await showDetails().showMachine(filler);
    const reason = "This can't be shown until the office changes it: Filler: Attributes";
    await expect.element(page.getByText(reason)).toBeVisible();
  },
);

// 4,5 is no number in JavaScript, so a number field couldn't show it. The attribute gets a text
// field instead.
it("shows what stands in the place of a number", async () => {
  find.mockReturnValue(stored(payloadOf("", "", "", "4,5")));
  await showDetails().showMachine(filler);
  await expect.element(page.getByLabelText("NUMBER")).toHaveValue("4,5");
});

// Typed behind the 4, the text becomes 4-5, which can't be stored. Showing the same machine again
// keeps Oil although Grease is stored, since new fields would drop that text. Only the change to
// the pump gives it up, with a message.
it("says what it can't store when another machine is shown, and until then leaves it there", async () => {
  find.mockReturnValue(stored(payloadOf("", "Oil", false, "4")));
  const details = showDetails();
  await details.showMachine(filler);
  const number = page.getByLabelText("NUMBER");
  await userEvent.type(number, "-5");
  await userEvent.tab();
  find.mockReturnValue(stored(payloadOf("", "Grease", false, "4")));
  await details.showMachine(filler); // as happens after a sync
  await expect.element(page.getByLabelText("Text")).toHaveValue("Oil");
  await details.showMachine(pump);
  await expect.element(page.getByText("Filler: NUMBER could not be saved.")).toBeVisible();
  await expect.element(number).toHaveValue("4");
  expect(written).toEqual([]);
});

// An empty list means neither attributes nor a template. The screen doesn't hold on to that
// answer, so showing the same machine again reads once more.
it("looks again where nothing was measured: the machine may have got a product", async () => {
  find.mockReturnValue([]);
  const details = showDetails();
  await details.showMachine(filler);
  find.mockReturnValue(stored(payloadOf("", "Oil")));
  await details.showMachine(filler);
  await expect.element(page.getByLabelText("Text")).toHaveValue("Oil");
  await expect.element(page.getByText("No matching template Message")).not.toBeInTheDocument();
});

// Each case closes one right: creating attributes from a template, updating stored ones, updating
// the payload field alone, and creating an entry in the history. One refusal is enough to close
// all fields.
it.each([
  [
    "what a machine would begin with",
    [{ createable: false }, {}],
    [{ Id: "template", [TEMPLATE]: payloadOf("", "Oil") }],
  ],
  ["what was measured", [{ updateable: false }, {}], stored(payloadOf("", "Oil"))],
  ["values", [{ fields: [{ name: PAYLOAD, updateable: false }] }, {}], stored(payloadOf("", "Oil"))],
  ["what has a history", [{}, { createable: false }], stored(payloadOf("", "Oil"))],
])("only shows %s where the office alone may write it down", async (_, allowed, found) => {
  // Replaces the entries in place, since the page layout handler reads this same array.
  rights.splice(0, 2, ...allowed);
  find.mockReturnValue(found);
  await showDetails().showMachine(filler);
  await expect.element(page.getByLabelText("Text")).toHaveValue("Oil");
  expect(page.getByLabelText("Text").element().closest("[inert]")).not.toBeNull();
  // A template that the technician may not store must not be attached just because it was looked
  // at.
  expect(attached).toEqual([]);
});
