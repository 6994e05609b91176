/*
 * Checks how the picklists of a demonstration page narrow each other's choices, and that stored
 * values survive repeated saves. Small editors bind to the fields, listen for PARENT_CHANGED and
 * report their own value back as an event, which can in turn reach the next dependent field. The
 * first test drives these editors by hand, while the second only loads a record and saves it.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { Event } from "#lib/api";
import { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { fullId } from "#org/crm/ids";
import { openDemonstrationPage } from "../testing/demonstration-page.ts";
import type { FieldChange } from "./page-field.ts";
import type { DPXPageHeader } from "./page-header.ts";
import { type DPXPagePicklistField, DPXPageRecordTypeField } from "./picklist-field.ts";

const [SERVICE, INSTALLATION] = [fullId("012#1"), fullId("012#2")];

/** A list to choose from, as screens have it: what it can't offer any more is dropped. */
class PicklistEditor {
  value = "noValue";
  choices: string[];

  constructor(private readonly field: DPXPagePicklistField) {
    this.choices = this.#choicesFor();
    field.createBinding(this.choose, () => ({ key: this.value, value: "What it shows" }), this);
    // A value that is still offered stays, any other becomes "noValue". Either way choose reports
    // it, so that a reset also reaches the fields that depend on this one.
    field.bind("PARENT_CHANGED", ({ data }: Event<FieldChange>) => {
      this.choices = this.#choicesFor(data);
      this.choose(this.choices.includes(this.value) ? this.value : "noValue");
    });
  }

  choose(value?: string): void {
    // With ||, an empty string counts as nothing chosen, just like undefined.
    this.value = value || "noValue";
    const event = new Event("CHANGED", this, { value: this.value });
    if (this.field instanceof DPXPageRecordTypeField) this.field.triggerRecordTypeChanged(event);
    else this.field.triggerEvent(event);
  }

  #choicesFor(change?: FieldChange): string[] {
    return this.field.getPicklistValues(change).map(({ value }) => value);
  }
}

function editorsOf(header: DPXPageHeader, ...names: string[]): PicklistEditor[] {
  return names.map((name) => new PicklistEditor(header.getFieldInfo(name) as DPXPagePicklistField));
}

function recordWith(values: Record<string, unknown>): DPXDeliveryData {
  const wrapped = Object.entries(values).map(([name, value]) => [name, { fieldvalue: { key: value, value } }]);
  return new DPXDeliveryData({ pageDataSet: { sobjectinfo: Object.fromEntries(wrapped) } });
}

it("offers what goes with the record type and with another field", async () => {
  const { header, root } = await openDemonstrationPage("WO_EDIT");
  const fields = ["RecordTypeId", "ZAVAZ__Order_Type__c", "ZAVAZ__Purpose_of_Visit__c", "ZAVAZ__Billing_Type__c"];
  const [recordType, orderType, purpose, billing] = editorsOf(header, ...fields) as Required<PicklistEditor>[];
  // the check box that decides on the billing type isn't on the page
  root.getDataModel().setData(recordWith({ ZAVAZ__Is_Entitlement_Performed__c: true }), true);
  expect(recordType!.choices).toEqual(["noValue", SERVICE, INSTALLATION]);
  expect(purpose!.choices).toEqual(["noValue"]);
  // The full list appears although no editor was used: the check box is read from the record.
  expect(billing!.choices).toEqual(["noValue", "Contract", "Warranty", "Time and material"]);

  orderType!.choose("Maintenance");
  expect(purpose!.choices).toEqual(["noValue", "Inspection", "Calibration"]);
  purpose!.choose("Inspection");
  // "Maintenance" isn't offered for INSTALLATION, so the order type falls back to "noValue". That
  // change reaches the purpose, which loses "Inspection" without being touched itself.
  recordType!.choose(INSTALLATION);
  expect(orderType!.choices).toEqual(["noValue", "Installation"]);
  expect([orderType!.value, purpose!.value]).toEqual(["noValue", "noValue"]);
  orderType!.choose("Installation");
  expect(purpose!.choices).toEqual(["noValue", "Calibration", "Start-up"]);
});

it("keeps what a record holds through opening and saving, although it couldn't be chosen any more", async () => {
  const { header, root } = await openDemonstrationPage("WO_EDIT", (page) => {
    page.header.sections[0]!.fields.reverse(); // the fields that decide on others stand behind them now
  });
  const names = ["ZAVAZ__Purpose_of_Visit__c", "ZAVAZ__Order_Type__c", "ZAVAZ__Priority__c", "RecordTypeId"];
  // The editors have to be bound before setData, or nothing could drop a value while the record
  // loads.
  editorsOf(header, ...names);
  // Pairs names and values by position, so the order type gets "Repair". For INSTALLATION, the
  // test above finds only "Installation" on offer.
  const values = Object.fromEntries(names.map((name, at) => [name, ["Leak", "Repair", "Low", INSTALLATION][at]]));
  const model = root.getDataModel();
  model.setData(recordWith(values), true);
  // The second round starts from what the first left behind, so a loss that shows only on a
  // repeated save is noticed too.
  for (let saves = 0; saves < 2; saves++) {
    model.readBindings();
    model.executeBinding();
  }
  model.readBindings();
  const stored = names.map(
    (name) => (model.getReferenceValueFromPath(name) as { fieldvalue: { key: string } }).fieldvalue.key,
  );
  expect(stored).toEqual(Object.values(values));
});
