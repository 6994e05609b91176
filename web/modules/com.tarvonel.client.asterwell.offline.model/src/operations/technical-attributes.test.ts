/*
 * Runs the three operations for a machine's technical attributes on a test device: finding them,
 * starting from a template, and changing them. `find` answers with a list of templates for a
 * machine without attributes, and otherwise with its attributes and their history. The tests look
 * at both and at the log for the sync. They share one database and run in order, so history
 * entries made by one test are still there in the next.
 */
import { beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { storedStartOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/date-words";
import { deleteFrom, insertInto, update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import type { AttributeInstance, Values } from "../requests.ts";
import {
  FindTechnicalAttributeTemplateForIB,
  SaveTechnicalAttributeTemplateInstanceForIB,
  UpdateTechnicalAttributeTemplateForIB,
} from "./technical-attributes.ts";

const INSTANCE = "ZAVAZ__SM_IB_Attributes_Template_Instance__c";
const HISTORY = "ZAVAZ__SM_IB_Attributes_History__c";
const TEMPLATE = "ZAVAZ__SM_Attributes_Template__c";
const PAYLOAD = "ZAVAZ__SM_Attr_Payload__c";
/** A filling machine without attributes of its own, and one with two entries of history. */
const [NEW, MEASURED] = [{ id: "a0I000000000001EAA" }, { id: "a0I000000000004EAA" }];

const { device } = await startDevice();

beforeAll(async () => {
  vi.stubGlobal("parent", { KLOR });
  await device.open();
  await device.readMetadata();
  // Each template is named like its id, so the names that are found tell which link led to them.
  for (const Id of ["of the line", "of the family"]) device.run(insertInto<string>(TEMPLATE, { Id, Name: Id }));
});
beforeEach(() => {
  // A test that fails half way may leave its refusal behind, which would spoil the tests after it.
  device.refused = undefined;
  device.run("DELETE FROM ClientSyncLog");
});

const find = (selectedIB: { id: string }) => ask(FindTechnicalAttributeTemplateForIB, { selectedIB });
/**
 * The cast holds only for a machine that already has attributes. For others `find` gives
 * templates.
 */
const findStored = async (machine: { id: string }) => (await find(machine)) as AttributeInstance;
const logged = () => device.read("SELECT Id, operation FROM ClientSyncLog ORDER BY Id");

describe("a machine without attributes", () => {
  const link = (column: string, value: string, template: string) => {
    // The link gets the template's id as its own, so the test can later delete it by that id.
    const row = { Id: template, [column]: value, ZAVAZ__SM_Attribute_Template_Id__c: template };
    device.run(insertInto<string>("ZAVAZ__SM_Product_Attributes__c", row));
  };

  it("can begin with the templates of its product, else of the line, else of the family", async () => {
    const found = async () => ((await find(NEW)) as Values[]).map(({ Name }) => Name);
    link("ZAVAZ__SM_Product_Family__c", "Machines", "of the family");
    link("ZAVAZ__SM_Product_Line__c", "Filling", "of the line");
    // All three links exist at first, and the product's wins. Each step then takes away the
    // closest one, so the answer moves on to the line, to the family and at last to nothing.
    const outcomes = [await found()];
    const ofProduct = { Id: "a6P000000000001EAA" };
    device.run(update<string>("ZAVAZ__SM_Product_Attributes__c", { ZAVAZ__SM_Product__c: "" }, ofProduct));
    outcomes.push(await found());
    device.run(deleteFrom<string>("ZAVAZ__SM_Product_Attributes__c", { Id: "of the line" }));
    outcomes.push(await found());
    device.run(deleteFrom<string>("ZAVAZ__SM_Product_Attributes__c", { Id: "of the family" }));
    outcomes.push(await found());
    expect(outcomes).toEqual([["Machine data"], ["of the line"], ["of the family"], []]);
  });

  it("gets none when nobody can say whether it has some", async () => {
    // This machine does have attributes, but they can't be read now. Offering templates would
    // invite the technician to start a second set, so the list must be empty.
    device.refused = INSTANCE;
    expect(await find(MEASURED)).toEqual([]);
  });

  it("gets those of a template, and with them the first entry of its history", async () => {
    const [data] = device.read<Values>(`SELECT * FROM ${TEMPLATE}`);
    const ids = await ask(SaveTechnicalAttributeTemplateInstanceForIB, { data: data!, selectedIBNode: NEW });
    const { IbAttributesTemplateInstance: instances, IbAttributesHistory: history } = await findStored(NEW);
    const values = { [PAYLOAD]: data!["ZAVAZ__SM_Template_Json__c"], ZAVAZ__SM_Attr_Type__c: "Machine data" };
    expect(instances).toEqual([expect.objectContaining({ ...values, Id: ids.IBAttributeInstanceId })]);
    // The history entry points to the new attributes and has no date yet. `type` below recognises
    // an entry that the device has begun by this.
    const origin = { ZAVAZ__SM_Instance_Template_Id__c: ids.IBAttributeInstanceId, LastModifiedDate: "" };
    expect(history).toEqual([expect.objectContaining({ ...values, ...origin, Id: ids.IBAttributeHistroryId })]);
    expect(logged()).toEqual(
      [ids.IBAttributeHistroryId, ids.IBAttributeInstanceId].map((Id) => ({ Id, operation: "insert" })),
    );
    // a colleague has meanwhile started from the same template, and filled it in
    const filled = { ...instances[0], Id: "a6Iz", [PAYLOAD]: "filled" };
    device.run(insertInto<string>(INSTANCE, filled));
    // The machine now has two sets of attributes, and the one with the colleague's entries must
    // come first.
    expect((await findStored(NEW)).IbAttributesTemplateInstance[0]).toMatchObject(filled);
  });
});

describe("a change", () => {
  // Does what the page does: reads the attributes, puts in a new text and sends it with the
  // history as it was read. It names the entry without a date, or else the first one, as the entry
  // to write to.
  const type = async (text: string) => {
    const { IbAttributesTemplateInstance: instances, IbAttributesHistory: histroryData } = await findStored(MEASURED);
    const waiting = histroryData.find((entry) => !entry["LastModifiedDate"]);
    const data = {
      ...instances[0]!,
      [PAYLOAD]: text,
      IBAttributeInstanceId: instances[0]!.Id,
      IBAttributeHistroryId: (waiting ?? histroryData[0]!).Id,
    };
    return ask(UpdateTechnicalAttributeTemplateForIB, { data, histroryData, selectedIBNode: MEASURED });
  };
  const history = async () => (await findStored(MEASURED)).IbAttributesHistory.map((entry) => entry[PAYLOAD]);

  it("belongs to the entry of its day; the first one of a day begins another", async () => {
    DatetimeUtil.setTimezone("Pacific/Pago_Pago"); // the day begins at 11:00 UTC there
    const [latest, earlier] = await history();
    const changedAt = (table: string, Id: string, time: string) =>
      device.run(update<string>(table, { LastModifiedDate: time }, { Id }));
    const [last] = (await findStored(MEASURED)).IbAttributesHistory;
    // Dates the latest entry to this moment, so the next change falls on the same day and must
    // replace its text instead of adding an entry.
    changedAt(HISTORY, last!.Id, new Date().toISOString());
    await type("{'today'}");
    expect(await history()).toEqual(["{'today'}", earlier]);
    const today = storedStartOf(DatetimeUtil.getCurrentDatetime("YYYY-MM-DD"));
    // One minute before the day begins in the user's time zone. With a start at 11:00 UTC that is
    // 10:59 UTC: the same date in UTC, but the day before for the technician.
    changedAt(HISTORY, last!.Id, DatetimeUtil.manipulateDatetime(today, "minutes", -1));
    // The attributes carry today's date while the history entry is from yesterday. The entry has
    // to decide, or no new one would begin.
    changedAt(INSTANCE, "a6I000000000001EAA", new Date().toISOString()); // the office has changed it today
    await type("next day");
    await type("next day, again");
    // The first change has begun an entry and the second has replaced its text, so two changes add
    // one entry. Yesterday's keeps its text.
    expect(await history()).toEqual(["{'today'}", earlier, "next day, again"]);
    expect((await findStored(MEASURED)).IbAttributesTemplateInstance[0]![PAYLOAD]).toBe("next day, again");
    expect(latest).toContain("4.3");
  });

  it("belongs to its day's entry also for a page that has read the history before", async () => {
    const before = await history();
    const { IbAttributesTemplateInstance: instances, IbAttributesHistory: all } = await findStored(MEASURED);
    // Leaves out entries without a date, as for a page that read the history before any was begun
    // on the device.
    const histroryData = all.filter((entry) => entry["LastModifiedDate"]);
    const data: Values = { ...instances[0]!, IBAttributeInstanceId: instances[0]!.Id };
    data["IBAttributeHistroryId"] = histroryData[0]!.Id;
    for (const text of ["first", "second", "third"]) {
      data[PAYLOAD] = text;
      const { IBAttributeHistroryId: entry } = await ask(UpdateTechnicalAttributeTemplateForIB, {
        data,
        histroryData,
        selectedIBNode: MEASURED,
      });
      const LastModifiedDate = DatetimeUtil.getCurrentDatetime("YYYY-MM-DD");
      // The page takes over the id of the entry from the answer, while its `histroryData` stays as
      // it was first read. The later changes can find their entry only by this id.
      if (entry) Object.assign(data, { IBAttributeHistroryId: entry, LastModifiedDate });
    }
    // Three changes, one more entry, with the last text.
    expect(await history()).toEqual([...before, "third"]);
  });

  it("is stored also when a read fails once", async () => {
    // Set just before `type`, which starts by reading, so the failure meets a read and not the
    // write.
    device.requestsBeforeFailure = 0;
    await type("measured");
    expect((await findStored(MEASURED)).IbAttributesTemplateInstance[0]![PAYLOAD]).toBe("measured");
  });

  it("is stored whole or not at all", async () => {
    const before = await findStored(MEASURED);
    // Refuses the very text that is typed, so the reads before it still succeed and the failure
    // comes with the writing.
    device.refused = "lost";
    await expect(type("lost")).rejects.toBeDefined();
    device.refused = undefined;
    // Attributes and history must both be as before, and the log empty. A change in only one of
    // them would mean that the statements weren't carried out together.
    expect(await findStored(MEASURED)).toEqual(before);
    expect(logged()).toEqual([]);
  });
});
