/*
 * Opens a demonstration page, puts records into its data model and checks what the picklist
 * editors then offer and hold. The first test changes one field after another, so each expectation
 * builds on the choices made before it. The second passes stored values through the bindings and
 * compares them with what was put in.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { fullId } from "#org/crm/ids";
import { openDemonstrationPage } from "../../testing/demonstration-page.ts";
import { editorFor, type PicklistEditor } from "../../testing/field-editor.ts";
import type { DPXPageHeader } from "../page-header.ts";

const [SERVICE, INSTALLATION] = [fullId("012#1"), fullId("012#2")];

function editorsOf(header: DPXPageHeader, ...names: string[]): PicklistEditor[] {
  return names.map((name) => editorFor(header.getFieldInfo(name)!) as PicklistEditor);
}

function recordWith(values: Record<string, unknown>): DPXDeliveryData {
  // The value serves as key and as display value, so true becomes { fieldvalue: { key: true,
  // value: true } }.
  const wrapped = Object.entries(values).map(([name, value]) => [name, { fieldvalue: { key: value, value } }]);
  return new DPXDeliveryData({ pageDataSet: { sobjectinfo: Object.fromEntries(wrapped) } });
}

it("offers what goes with the record type and with another field", async () => {
  const { header, root } = await openDemonstrationPage("WO_EDIT");
  const fields = ["RecordTypeId", "ZAVAZ__Order_Type__c", "ZAVAZ__Purpose_of_Visit__c", "ZAVAZ__Billing_Type__c"];
  const [recordType, orderType, purpose, billing] = editorsOf(header, ...fields) as Required<PicklistEditor>[];
  // the check box that decides which billing types are offered isn't on the page, and new records have no value for it yet
  root.getDataModel().setData(recordWith({}), true);
  expect(billing!.choices).toEqual(["noValue", "To be checked", "Time and material"]);
  root.getDataModel().setData(recordWith({ ZAVAZ__Is_Entitlement_Performed__c: true }), true);
  expect(recordType!.choices).toEqual(["noValue", SERVICE, INSTALLATION]);
  // With no order type chosen, no controlling choice supplies positions, so just the empty choice
  // is left.
  expect(purpose!.choices).toEqual(["noValue"]);
  expect(billing!.choices).toEqual(["noValue", "Contract", "Warranty", "Time and material"]);

  orderType!.change("Maintenance");
  expect(purpose!.choices).toEqual(["noValue", "Inspection", "Calibration"]);
  purpose!.change("Inspection");
  // This type doesn't offer Maintenance, so the order type falls back to noValue, and the purpose
  // that depends on it loses Inspection in turn.
  recordType!.change(INSTALLATION);
  expect(orderType!.choices).toEqual(["noValue", "Installation"]);
  expect([orderType!.chosen, purpose!.chosen]).toEqual(["noValue", "noValue"]);
  orderType!.change("Installation");
  expect(purpose!.choices).toEqual(["noValue", "Calibration", "Start-up"]);
});

it("keeps what a record holds through opening and saving, although it couldn't be chosen any more", async () => {
  const { header, root } = await openDemonstrationPage("WO_EDIT", (page) => {
    page.header.sections[0]!.fields.reverse(); // puts the fields that others depend on after them
  });
  const names = ["ZAVAZ__Purpose_of_Visit__c", "ZAVAZ__Order_Type__c", "ZAVAZ__Priority__c", "RecordTypeId"];
  // A type that isn't available is left out of the choices but still has a name to show, so the
  // record can hold INSTALLATION while the editor offers SERVICE alone.
  root.getObjectInfo(header.objectName)!.recordTypeInfos.push({
    recordTypeId: INSTALLATION,
    name: "New installation",
    available: false,
  });
  const recordType = editorsOf(header, ...names).at(-1)!;
  // Pairs names and values by position, so both lists must keep the same order.
  const values = Object.fromEntries(names.map((name, at) => [name, ["Leak", "Repair", "Low", INSTALLATION][at]]));
  const model = root.getDataModel();
  model.setData(recordWith(values), true);
  // The second round starts from what the first one wrote, which also catches a value that changes
  // only when it is read back.
  for (let saves = 0; saves < 2; saves++) {
    model.readBindings();
    model.executeBinding();
  }
  model.readBindings();
  const stored = names.map(
    (name) => (model.getReferenceValueFromPath(name) as { fieldvalue: { key: string } }).fieldvalue.key,
  );
  expect(stored).toEqual(Object.values(values));
  expect(recordType.choices).toEqual(["noValue", SERVICE]);
});
