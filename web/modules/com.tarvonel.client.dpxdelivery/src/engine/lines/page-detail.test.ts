/*
 * Runs a line section of the demonstration page against a small grid and compares what a save
 * would write. Lines go from the data through the section's binding into the grid's store, and
 * readBindings brings them back. Editing takes a second path: a row is opened, editors change
 * their own values, and only extendedEditPersistBindings writes them into the row. The later tests
 * cover the lookup for adding several lines, and adding itself, where the engine's answers play
 * the device.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import type { Model } from "#toolkit/data/model";
import { Store } from "#toolkit/data/store";
import { openDemonstrationPage } from "../../testing/demonstration-page.ts";
import type { FlatLine, FlatLines } from "../fields/binding.ts";
import type { DPXPageField } from "../fields/page-field.ts";
import type { DPXPageReferenceField } from "../fields/reference-field.ts";
import type { LineRow } from "./edited-line.ts";
import type { DPXPageDetail } from "./page-detail.ts";

const wrapped = (key: unknown, value = key) => ({ fieldvalue: { key, value } });

/** A section's lines as a screen holds them, sorted by name. Fields that it doesn't show are returned unchanged. */
class Grid {
  readonly store = Store.create({ sorters: [{ property: "Name" }] });
  added?: number;

  constructor(private readonly section: DPXPageDetail) {
    // Both methods are passed unbound, so the grid goes along as the context that gives them their
    // store.
    section.createBinding(this.show, this.read, this);
  }

  show({ lines }: FlatLines, change?: object): void {
    this.store.loadData(lines, Boolean(change));
  }

  read(): FlatLines {
    const names = this.section
      .getData()
      .fields.map(({ fieldDetail }) => (fieldDetail as Record<string, string>)["ZAVAZ__Field_API_Name__c"]!);
    // Starts from a copy of the raw line, so that fields outside the layout survive, and lays the
    // shown values and their __key pairs over it. Where the store has null or undefined, the raw
    // value stays.
    const lines = this.store.getRange().map(({ raw, data }) => {
      const line = structuredClone(raw) as FlatLine;
      for (const name of names.flatMap((name) => [name, `${name}__key`])) line[name] = data[name] ?? line[name];
      return line;
    });
    return { lines };
  }

  getStore(): Store & { getAt(index: number): LineRow & Model } {
    return this.store as never;
  }

  onAddRecordsComplete(count: number): void {
    this.added = count;
  }
}

async function openParts(...lines: Record<string, unknown>[]) {
  const page = await openDemonstrationPage("WO_EDIT");
  const section = page.details.getDetail("details.DL_WO_EDIT_PARTS")!;
  // The grid has to be bound before setData, which shows the lines in it.
  const grid = new Grid(section);
  const data = new DPXDeliveryData({
    pageDataSet: { sobjectinfo: { Id: "a0W1", ZAVAZ__Company__c: wrapped("001", "Acme") } },
    detailDataSet: { aliasName: section.layoutId, pageDataSet: lines.map((sobjectinfo) => ({ sobjectinfo })) },
  });
  const model = page.root.getDataModel();
  model.setData(data, true);
  /** What a save would write. */
  const stored = () => {
    // Brings the grid's current lines into the data first; otherwise changes made in the store
    // would be missing from the result.
    model.readBindings();
    return data.getRawValues().details![section.layoutId]!.lines;
  };
  return { ...page, model, section, grid, data, stored };
}

/** An editor for each field that the section shows. */
function edit(section: DPXPageDetail): Record<string, unknown> {
  const values: Record<string, unknown> = {};
  for (const field of section.getChildNode("fields") as DPXPageField[]) {
    const show = (value: unknown) => {
      values[field.fieldName] = value;
    };
    // The getter returns what was last shown, so an editor counts as changed only after setValue
    // or a mapping has put something else there.
    field.createBinding(show, () => values[field.fieldName]);
  }
  return values;
}

it("fills a line from a chosen record when the technician confirms it, also where the grid shows nothing", async () => {
  const valve = { Id: "a0L1", ZAVAZ__Product__c: wrapped("01t1", "Valve"), ZAVAZ__Actual_Price2__c: 5 };
  const { section, grid, stored } = await openParts({ ...valve, ZAVAZ__Work_Description__c: "Leaks" });
  const product = section.getFieldInfo("ZAVAZ__Product__c") as DPXPageReferenceField;
  const values = edit(section);
  const open = () => {
    section.setExtendedEditRowBindingContext(grid.getStore().getAt(0));
    section.executeBindings();
  };
  const choosePump = () => {
    section.getBindingHash()[product.fieldName]!.setValue({ key: "01t2", value: "Pump" });
    // The price reaches an editor, while the description waits among the line's changes until they
    // are confirmed. Its quote and angle brackets show whether the text is stored without
    // escaping.
    product.owner.executeFieldMappings(product, { Id: "01t2", ZAVAZ__List_Price__c: 80, Description: '3/4" <oil>' });
  };

  open();
  choosePump();
  expect(values).toMatchObject({ ZAVAZ__Product__c: { key: "01t2" }, ZAVAZ__Actual_Price2__c: 80 });
  // Opening the row again drops the pending changes and shows the stored values, so confirming now
  // must leave "Valve" and "Leaks" as they were.
  open(); // without confirming the change
  section.extendedEditPersistBindings();
  expect(stored()).toMatchObject([
    { ZAVAZ__Product__c: wrapped("01t1", "Valve"), ZAVAZ__Work_Description__c: "Leaks" },
  ]);

  open();
  choosePump();
  section.extendedEditPersistBindings();
  expect(stored()).toMatchObject([
    {
      Id: "a0L1",
      ZAVAZ__Product__c: wrapped("01t2", "Pump"),
      ZAVAZ__Actual_Price2__c: wrapped(80),
      ZAVAZ__Work_Description__c: wrapped('3/4" <oil>'),
    },
  ]);
  // The row's own fields hold the texts to show; the pair with the id is kept under the name with
  // __key.
  expect(grid.store.getAt(0)!.data).toMatchObject({ ZAVAZ__Product__c: "Pump", ZAVAZ__Actual_Price2__c: 80 });
});

it("gives texts to another module's grid as they were typed, and stores them so", async () => {
  const text = 'Gap <5 mm, "old" seal';
  const { details, model } = await openParts();
  const section = details.getDetail("details.DL_WO_EDIT_LABOUR")!;
  const grid = new Grid(section);
  const line = { Id: "a0L2", ZAVAZ__Work_Description__c: text };
  const detailDataSet = { aliasName: section.layoutId, pageDataSet: [{ sobjectinfo: line }] };
  const data = new DPXDeliveryData({ pageDataSet: { sobjectinfo: { Id: "a0W1" } }, detailDataSet });
  model.setData(data, true);
  const [row] = grid.store.getRange();
  expect(row!.get("ZAVAZ__Work_Description__c")).toBe(text);
  // Changes the row directly, without an editor, so only readBindings can carry it into the data.
  row!.set("ZAVAZ__Activity_Type__c", "Repair");
  model.readBindings();
  expect(data.getRawValues().details![section.layoutId]!.lines).toMatchObject([
    { ZAVAZ__Work_Description__c: text, ZAVAZ__Activity_Type__c: "Repair" },
  ]);
});

it("keeps what is typed into a line when the page is shown anew meanwhile, as by a code snippet that took its time", async () => {
  const { section, grid, model, stored } = await openParts({ Id: "a0L1", ZAVAZ__Actual_Quantity2__c: 3 });
  edit(section);
  section.setExtendedEditRowBindingContext(grid.getStore().getAt(0));
  section.executeBindings();
  // Loads the grid's store again while the row is open. If confirming reached only a row that the
  // grid no longer uses, the save would still find 3 instead of 8.
  model.executeBinding(true);
  section.getBindingHash()["ZAVAZ__Actual_Quantity2__c"]!.setValue(8);
  section.extendedEditPersistBindings();
  expect(stored()).toMatchObject([{ Id: "a0L1", ZAVAZ__Actual_Quantity2__c: wrapped(8) }]);
});

it.each([
  ["ZAVAZ__Product__c", "Product2"],
  ["ZAVAZ__Hidden__c", undefined], // from this technician: lines come one by one
  ["ZAVAZ__Work_Description__c", undefined], // refers to nothing
])("finds records for new lines by %s, which the lines don't show", async (name, searched) => {
  // The layout is changed before the page is built, because the section works out its search field
  // once, on creation.
  const { details } = await openDemonstrationPage("WO_EDIT", ({ details: [parts] }) => {
    Object.assign(parts!.DetailLayout, { ZAVAZ__Multi_Add_Search_Field__c: name });
    parts!.fields.shift();
  });
  const section = details.getDetail("details.DL_WO_EDIT_PARTS")!;
  const field = section.getFieldInfo(section.multiAddSearchField ?? "") as DPXPageReferenceField | undefined;
  // The first case expects the name and its object; the others expect both to be undefined.
  expect([section.multiAddSearchField, field?.objectName]).toEqual([searched && name, searched]);
  // The lookup can be found by name, yet it isn't among the fields that the lines show.
  expect(section.getChildNode("fields")).not.toContain(field);
});

it("adds a line for each chosen record, and goes on after a failure", async () => {
  const { engine, section, grid, data, stored } = await openParts();
  const log: unknown[] = [];
  engine.getEventBus().bind("DPXDELIVERY.CHANGE_APP_STATE", ({ data }) => log.push(data));
  engine.answer("DPXDELIVERY.INVOKE_EVENTS", ({ events }) => void log.push(events[0]!.eventType));
  const from = { ZAVAZ__From_Location__c: wrapped("a0S7", "Van 7") };
  // Plays the device with one record per chosen id. The names count down from 9 to 7, so the grid,
  // sorted by name, has the lines in reverse order. Matching chosen records to lines by their
  // place in the grid would mix up the prices.
  engine.answer("DPXDELIVERY.ADD_RECORDS", async ({ alias, multiAddFieldRecordIds = [] }) => {
    const records = multiAddFieldRecordIds.map((id, at) => ({
      sobjectinfo: { ...from, Id: `local_${at}`, Name: `${9 - at}`, ZAVAZ__Product__c: wrapped(id) },
    }));
    await new Promise<void>((onSuccess) => data.addNewDetailRecords(records, alias, onSuccess));
    return records;
  });

  const pairs = ["01t1", "01t2", "01t3"].map((key) => ({ key, value: key }));
  // The prices are 0, 1 and 2, so a price of 0 must be stored too and not pass for an empty one.
  const chosen = pairs.map(({ key }, at) => ({ Id: key, ZAVAZ__List_Price__c: at }));
  await section.addMultipleNew(grid, pairs, chosen);
  expect(grid.added).toBe(3);
  // State changes and events share one log, which proves their order: the event runs once for all
  // three lines, while the page is blocked.
  expect(log).toEqual([{ newState: "block" }, "After Add Record", { newState: "unblock" }]);
  // The location comes from the device and must outlast the mapping, since the chosen records have
  // none.
  const lines = pairs.map(({ key }, at) => ({
    ...from,
    ZAVAZ__Product__c: wrapped(key),
    ZAVAZ__Actual_Price2__c: wrapped(at),
  }));
  expect(stored()).toMatchObject(lines);

  engine.answer("DPXDELIVERY.ADD_RECORDS", () => Promise.reject(new Error("The device is busy")));
  // The await also shows that addNew doesn't reject: it reports 0 lines to the grid and unblocks
  // the page.
  await section.addNew(grid);
  expect([grid.added, log.at(-1)]).toEqual([0, { newState: "unblock" }]);
});
