/*
 * Runs lookups of the demonstration page against canned answers, and checks both what a lookup
 * asks and what it keeps of the answer. A shared helper opens a page that holds an order, and a
 * second one builds answers. Each test registers its own reply to "DPXDELIVERY.GET_LOOKUPCONFIG"
 * before it calls invoke(), which passes its question to that reply and the outcome to the
 * handler. Several searches on one lookup share its model, so an earlier one affects what a later
 * one leaves behind.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import type {
  LayoutField,
  LookupAnswer,
  LookupQuestion,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { openDemonstrationPage } from "../../testing/demonstration-page.ts";
import type { FieldOwner } from "./field-owner.ts";
import type { Search } from "./lookup-model.ts";
import type { DPXPageReferenceField } from "./reference-field.ts";

const ORDER = "ZAVAZ__Service_Order__c";
const SEARCH: Search = { callType: "DATA", keyword: "pump", bOverrideRelatedLookup: false };

async function openPage() {
  const page = await openDemonstrationPage("WO_EDIT", ({ header }) => {
    const [, contact] = header.sections[1]!.fields;
    // The last test expects "Order Type" and "Repair work" as labels from this lookup, so it has
    // to refer to orders.
    Object.assign(contact!.fieldDetail, { ZAVAZ__Related_Object_Name__c: ORDER });
  });
  const company = { fieldvalue: { key: "001", value: "Acme" } };
  const { stringMap } = page.root.getRawPageMetaData().response;
  // Names the field by which a parts line refers to its order. The first test reads it without a
  // line and gets "a0W", the Id set below.
  stringMap.push({ key: "DL_WO_EDIT_PARTS", value: "ZAVAZ__Service_Order__c" });
  const sobjectinfo = { Id: "a0W", ZAVAZ__Company__c: company, ZAVAZ__Case__c: "500" };
  page.root.getDataModel().setData(new DPXDeliveryData({ pageDataSet: { sobjectinfo } }), true);
  const lookup = (owner: FieldOwner, name: string) => owner.getFieldInfo(name) as DPXPageReferenceField;
  const parts = page.details.getDetail("details.DL_WO_EDIT_PARTS")!;
  return {
    engine: page.engine,
    contact: lookup(page.header, "ZAVAZ__Contact__c"),
    component: lookup(parts, "ZAVAZ__Component__c"),
  };
}

/**
 * Each argument becomes one row. The sequences are texts on purpose: compared as texts, "10.0000"
 * would come before "9.0000", but as numbers Order Type (9) precedes Name (10). Id has the lowest
 * number and must still not show up as a column.
 */
function answerWith(...orderTypes: string[]): LookupAnswer {
  const columns = { Name: "10.0000", ZAVAZ__Order_Type__c: "9.0000", Id: "1.0000" };
  const fields = Object.entries(columns).map(([name, sequence]) => ({
    ZAVAZ__Field_Name__c: name,
    ZAVAZ__Sequence__c: sequence,
    ZAVAZ__Search_Object_Field_Type__c: "Result",
  }));
  const data = orderTypes.map((value) => ({ FieldMap: [{ ftype: "Result", key: "ZAVAZ__Order_Type__c", value }] }));
  const namedSearch = [{ namedSearchHdr: {}, namedSearchDetails: [{ fields }] }];
  return { namesearchinfo: { namedSearch }, data, advFilters: [] } as unknown as LookupAnswer;
}

it("searches what goes with another field, on a line also with one of the header", async () => {
  const { engine, contact, component } = await openPage();
  const questions: LookupQuestion[] = [];
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", (question) => {
    questions.push(question);
    return answerWith();
  });
  // Asks four times: contact limited, contact unlimited, then the same for component. The expected
  // questions below depend on this order.
  for (const field of [contact, component]) {
    for (const bOverrideRelatedLookup of [false, true]) {
      await field.getLookupModel().invoke({ ...SEARCH, bOverrideRelatedLookup }, { handler() {} });
    }
  }
  expect(questions.map(({ LookupContext, LookupQueryField }) => [LookupContext, LookupQueryField])).toEqual([
    ["001", "AccountId"],
    [undefined, undefined],
    ["001", "ZAVAZ__Company__c"],
    [undefined, undefined],
  ]);
  // filters may use fields that the page doesn't show
  const binding = questions[2]!.field!.getDataBinding()!;
  // The third question is the limited one of the parts line. The case is found on the header only.
  expect(binding.getRelatedBindingValue("ZAVAZ__Case__c", "CURRENTRECORDHEADER")).toBe("500");
  expect(binding.getRelatedBindingValue("ZAVAZ__Case__c", "CURRENTRECORD")).toBe("");
  // no line exists until the lookup adds some, but they will belong to this order
  expect(binding.getRelatedBindingValue("ZAVAZ__Service_Order__c", "CURRENTRECORD")).toBe("a0W");
  expect(component.__lacksRelated("ZAVAZ__Company__c", "CURRENTRECORDHEADER")).toBe(false);
  expect(component.__lacksRelated("ZAVAZ__Company__c", "CURRENTRECORD")).toBe(true);
});

it("finds nothing, and says why, for a field that its record doesn't have", async () => {
  const { engine, component } = await openPage();
  const { fieldDetail } = component.getFieldData() as LayoutField;
  // Moves the context from the header to the line itself, whose object has no company field.
  Object.assign(fieldDetail, { ZAVAZ__Context_Source_Object__c: "CURRENT_RECORD" });
  // The answer has a row, so the expected count of 0 can only come from invoke() emptying the
  // data.
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", () => answerWith("Repair"));
  const mistakes: unknown[] = [];
  for (const bOverrideRelatedLookup of [false, true]) {
    const handler = (outcome: unknown) => {
      const { data, mistake } = outcome as LookupAnswer;
      mistakes.push([data.length, mistake]);
    };
    await component.getLookupModel().invoke({ ...SEARCH, bOverrideRelatedLookup }, { handler });
  }
  expect(mistakes).toEqual([
    [0, "ZAVAZ__Company__c"],
    [1, undefined],
  ]);
});

it("shows the latest search only, and keeps its rows when the next one fails", async () => {
  const { engine, contact } = await openPage();
  const model = contact.getLookupModel();
  const answers: ((answer: LookupAnswer) => void)[] = [];
  // Keeps each answer pending, so that the test decides which search is answered first.
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", () => new Promise((answer) => void answers.push(answer)));
  const heard: unknown[] = [];
  const search = (keyword: string) =>
    model.invoke({ ...SEARCH, keyword }, { handler: (outcome) => heard.push(model.hasFailed ? outcome : keyword) });

  const searches = [search("old"), search("new")];
  // invoke() awaits its question before it sends the request, so neither answer can be given right
  // after the calls.
  await expect.poll(() => answers.length).toBe(2);
  answers[1]!(answerWith("Repair", "Other"));
  // The older search is number 1 while the counter stands at 2, so its empty answer must neither
  // reach the handler nor replace the two rows.
  answers[0]!(answerWith());
  await Promise.all(searches);
  engine.answer("DPXDELIVERY.GET_LOOKUPCONFIG", () => Promise.reject("The device is busy"));
  await search("busy");

  expect(heard).toEqual(["new", "The device is busy"]);
  expect(model.getResultFieldsInfo().map(({ fieldLabel }) => fieldLabel)).toEqual(["Order Type", "Name"]);
  // "Other" is no choice of the picklist, so it stays as it is and gets no "__m" entry.
  expect(model.getResultData()).toEqual([
    { ZAVAZ__Order_Type__c: "Repair work", ZAVAZ__Order_Type__c__m: "Repair" },
    { ZAVAZ__Order_Type__c: "Other" },
  ]);
});
