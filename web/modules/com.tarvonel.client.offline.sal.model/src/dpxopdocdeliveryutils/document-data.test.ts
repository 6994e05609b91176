/*
 * Checks what the reading operations answer, by sending them requests through `ask` against a test
 * device whose tables and files are filled by hand. Before each test a new device gets one
 * process, two orders and a customer. A test then adds aliases to the template with `describe`,
 * and the rows that they should find, before it asks for the document of one record. The tests
 * cover related records, conditions, sorting, ids that change during a sync, template files and
 * pictures. The last one lets the device fail at one request after another.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import {
  DescribeObject,
  GetDocumentData,
  GetDocumentMetadata,
  GetTemplate,
} from "../dpxopdocdeliveryoperations/read-document.ts";
import type { Row } from "../tables.ts";
import { TestDevice } from "../testing/device.ts";
import { resetAllJSCaches } from "../utils/cache/memory-cache.ts";
import { addOpenRecordRemoteId, forgetRemoteIds } from "../utils/sync-data/open-records.ts";

const [ORDER, LINE] = ["ZAVAZ__Service_Order__c", "ZAVAZ__Service_Order_Line__c"] as const;
/**
 * Both orders are stored, but only the customer of the first one is. The second order leads to a
 * customer of whom the device knows just the name.
 */
const [FIRST, SECOND] = ["a0W000000000001AAA", "a0W000000000002AAA"];
const REPORT = { processId: "REPORT" };

let device: TestDevice;
beforeEach(async () => {
  device = await TestDevice.start();
  // Fixes the technician's clock, so that expected times don't depend on the machine that runs the
  // tests.
  DatetimeUtil.setTimezoneOffset("-07:00");
  // Requests carry the unique id "REPORT". The row leads from it to "a2P1", by which components
  // are found, and to "a2T1", by which the template's aliases and files are found.
  device.fill("SFProcess", [{ process_unique_id: "REPORT", process_id: "a2P1", doc_template_id: "a2T1" }]);
  device.fill("Account", [{ Id: "001000000000001AAA", Name: "O'Neill" }]);
  device.fill(ORDER, [
    {
      Id: FIRST,
      Name: "WO-1",
      ZAVAZ__Company__c: "001000000000001AAA",
      ZAVAZ__Scheduled_Date_Time__c: "2015-11-01 07:00:00",
    },
    { Id: SECOND, Name: "WO-2", ZAVAZ__Company__c: "001000000000002AAA" },
  ]);
  // This customer has no row in Account, so its name can only come from here.
  device.fill("SFRecordName", [{ Id: "001000000000002AAA", Name: "Not here" }]);
});
afterEach(() => {
  // These ids are kept outside the device, so a new device alone would not get rid of what an
  // earlier test added.
  forgetRemoteIds();
  device.stop();
});

/**
 * Adds one alias to the template, and with `component` also its conditions or sorting. Ids are
 * derived from the alias: "PARTS" gives "DTD_PARTS" for the detail and "C_DTD_PARTS" for the
 * component that points to it. Can be called repeatedly to give the template several aliases.
 */
function describe(
  detail: Partial<Row<"SFDocTemplateDetail">>,
  fields: object[],
  component?: Partial<Row<"SFProcessComponent">>,
): void {
  const Id = `DTD_${detail.alias}`;
  device.fill("SFDocTemplateDetail", [
    { Id, doc_template: "a2T1", ...detail, fields: JSON.stringify({ Metadata: fields }) },
  ]);
  if (!component) return;
  device.fill("SFProcessComponent", [{ Id: `C_${Id}`, process_id: "a2P1", doc_template_detail_id: Id, ...component }]);
}

/**
 * Gives the whole answer, including `UncheckableLists`, whereas `read` gives only the aliases with
 * their records.
 */
const readAll = (recordId: string) => ask(GetDocumentData, { ...REPORT, recordId });

async function read(recordId = FIRST) {
  return (await readAll(recordId)).DocumentData;
}

it("reads records with those that they refer to, and the technician's times and days", async () => {
  const day = "ZAVAZ__Start_Date_and_Time__c";
  const [Id, other] = ["a0L000000000001AAA", "a0L000000000002AAA"];
  device.fill(LINE, [{ Id, ZAVAZ__Service_Order__c: FIRST, [day]: "2026-03-05" }]);
  device.fill(LINE, [{ Id: other, ZAVAZ__Service_Order__c: SECOND }]);
  // The first step, from line to order. It is spread into two template fields below, which must
  // end up as one `Order` member that holds both the time and the customer.
  const order = { FN: "ZAVAZ__Service_Order__c", TYP: "reference", RLN: "Order", ROBJ: ORDER };
  // The second step, from the order to its customer, which is as far as a template field can
  // reach.
  const company = { RFN: "ZAVAZ__Company__c", RTYP: "reference", RLN2: "Company", ROBJ2: "Account", RFN2: "Name" };
  describe({ alias: "PARTS", object_name: LINE, header_ref_fld: "ZAVAZ__Service_Order__c" }, [
    { FN: day, TYP: "date" },
    { ...order, RFN: "ZAVAZ__Scheduled_Date_Time__c", RTYP: "datetime" },
    { ...order, ...company },
    { FN: "ZAVAZ__Product__c", TYP: "reference", RLN: "Product", ROBJ: "Product2", RFN: "End__c", RTYP: "date" },
  ]);
  const [parts] = await read();
  expect(parts).toMatchObject({ Key: "PARTS", docTemplateDetailId: "DTD_PARTS" });
  // The line has no product, yet `Product` is there as an empty object.
  expect(parts!.Records).toMatchObject([{ Id, Product: {}, Order: { Id: FIRST, Company: { Name: "O'Neill" } } }]);
  // At an offset of -07:00, the stored 07:00 becomes midnight of the same day. A plain date isn't
  // shifted, since that could move it to another day. The missing product still has an entry for
  // its date, but without a value.
  const Value = [
    { Key: day, Info: "date", Value: "2026-03-05" },
    { Key: "Order.ZAVAZ__Scheduled_Date_Time__c", Info: "datetime", Value: "2015-11-01 00:00:00" },
    { Key: "Product.End__c", Info: "date", Value: undefined },
  ];
  expect(parts!.SpecialFields).toEqual([{ Key: Id, Value }]);
  expect((await read(SECOND))[0]!.Records).toMatchObject([{ Order: { Id: SECOND, Company: { Name: "Not here" } } }]);
});

it("reads what each of two fields shows, also when both lead to the same record", async () => {
  const [contact, order] = ["003000000000001AAA", "a0W000000000003AAA"];
  device.fill("Contact", [{ Id: contact, AccountId: "001000000000001AAA" }]);
  device.fill(ORDER, [{ Id: order, ZAVAZ__Contact__c: contact, ZAVAZ__Site__c: contact }]);
  const account = { RFN: "AccountId", RTYP: "reference", RLN2: "Account", ROBJ2: "Account" };
  // Builds a field that leads over a contact to its account. Only the last field differs between
  // the two calls, so a reader that merged them by their target record could lose one of `Name`
  // and `Id`.
  const lead = (FN: string, RLN: string, RFN2: string) => ({
    FN,
    TYP: "reference",
    RLN,
    ROBJ: "Contact",
    ...account,
    RFN2,
  });
  describe({ alias: "WO", object_name: ORDER, header_ref_fld: "Id" }, [
    lead("ZAVAZ__Contact__c", "Caller", "Name"),
    lead("ZAVAZ__Site__c", "Host", "Id"),
  ]);
  const [caller, host] = [{ Account: { Name: "O'Neill" } }, { Account: { Id: "001000000000001AAA" } }];
  expect((await read(order))[0]!.Records).toMatchObject([{ Caller: caller, Host: host }]);
});

it("shows the lines that qualify, in their order", async () => {
  // Prices of 9 and 10 tell numbers from texts: in descending order, the text "9" would come
  // before "10".
  const [price, type] = ["ZAVAZ__Actual_Price2__c", "ZAVAZ__Line_Type__c"];
  const lines = [
    { Name: "b", [price]: 9, [type]: "Parts" },
    { Name: "Ä", [price]: 10, [type]: "Parts" },
    { Name: "c", [price]: 10, [type]: "Parts" },
    { Name: "d", [price]: 10, [type]: "Labor" },
    { Name: "e", [type]: "Parts" },
    { Name: "", [price]: 9, [type]: "Parts" }, // a new line, which has no number yet
  ].map((line, index) => ({ Id: `a0L00000000000${index}AAA`, ZAVAZ__Service_Order__c: FIRST, ...line }));
  device.fill(LINE, lines);
  device.fill("SFExpression", [{ expression_id: "EXP_PARTS" }]);
  const condition = { source_field_name: type, field_type: "PICKLIST", operator: "eq", value: "Parts" };
  device.fill("SFExpressionComponent", [{ expression_id: "EXP_PARTS", sequence: "1", ...condition }]);
  // The price decides first, and the name only among equal prices.
  const lstSortingRec = [
    { queryField: price, fieldAPIName: price, sortingOrder: "DESC", dataType: "CURRENCY" },
    { queryField: "Name", fieldAPIName: "Name", sortingOrder: "ASC", dataType: "STRING" },
  ];
  const component = { expression_id: "EXP_PARTS", advanced_options: JSON.stringify({ lstSortingRec }) };
  const detail = { alias: "PARTS", object_name: LINE, header_ref_fld: "ZAVAZ__Service_Order__c" };
  describe(detail, [{ FN: "Name", TYP: "string" }], component);
  const [parts] = await read();
  // Descending, the line without a price comes first. Then follow the lines at 10, with "Ä" before
  // "c" although its character code is higher, and then those at 9, where the line without a
  // number comes last. The labor line "d" is left out.
  expect(parts!.Records.map(({ Name }) => Name)).toEqual(["e", "Ä", "c", "b", ""]);
  // The template shows only the name, and the id is added to every plan. The line type, by which
  // the record was selected, isn't passed on.
  expect(parts!.Records[0]).toEqual({ Name: "e", Id: "a0L000000000004AAA" });
  // From here on the labor line counts too, and takes its place after "c" among those at 10.
  device.run("UPDATE SFProcessComponent SET expression_id = ''");
  expect((await read())[0]!.Records.map(({ Name }) => Name)).toEqual(["e", "Ä", "c", "d", "b", ""]);
});

it("names the lists of which nobody can tell what belongs to them, in place of showing them empty", async () => {
  const belongs = "ZAVAZ__Service_Order__c";
  device.fill(LINE, [{ Id: "a0L000000000001AAA", [belongs]: FIRST, ZAVAZ__Line_Type__c: "Parts" }]);
  const condition = {
    source_field_name: "ZAVAZ__Line_Type__c",
    field_type: "PICKLIST",
    operator: "eq",
    value: "Labor",
  };
  // Only LABOUR can be checked: the one line is for parts, so its list is truly empty. The others
  // have a condition on an unknown field, logic that can't be parsed, an expression without
  // conditions, and conditions without their expression.
  const lists = {
    LABOUR: condition,
    HIDDEN_FIELD: { ...condition, source_field_name: "Secret__c" },
    BROKEN_LOGIC: condition,
    NO_CONDITIONS: undefined,
    NO_EXPRESSION: condition,
  };
  for (const [alias, condition] of Object.entries(lists)) {
    const advance_expression = alias === "BROKEN_LOGIC" ? "1 AND (" : "";
    if (alias !== "NO_EXPRESSION") device.fill("SFExpression", [{ expression_id: alias, advance_expression }]);
    if (condition) device.fill("SFExpressionComponent", [{ expression_id: alias, sequence: "1", ...condition }]);
    describe({ alias, object_name: LINE, header_ref_fld: belongs }, [], { expression_id: alias });
  }
  // Here the alias itself is the problem: first the field that links lines to the order is
  // unknown, then the whole object.
  describe({ alias: "HIDDEN_LINK", object_name: LINE, header_ref_fld: "Secret__c" }, []);
  describe({ alias: "HIDDEN_OBJECT", object_name: "Secret__c", header_ref_fld: belongs }, []);
  const { DocumentData, UncheckableLists } = await readAll(FIRST);
  // Matching an array also compares its length, so this proves that no other alias is passed off
  // as empty.
  expect(DocumentData).toMatchObject([{ Key: "LABOUR", Records: [] }]);
  expect(UncheckableLists).toEqual([...Object.keys(lists).slice(1), "HIDDEN_LINK", "HIDDEN_OBJECT"]);
  // a record without any lines has none of these either
  expect((await readAll(SECOND)).UncheckableLists).toEqual(["HIDDEN_LINK", "HIDDEN_OBJECT"]);
});

it("sorts also by what the template doesn't show of related records", async () => {
  const [owner, account] = ["005000000000001AAA", "001000000000004AAA"];
  device.fill("Account", [{ Id: account, Name: "Abel" }]);
  device.fill("Contact", [
    { Id: "003000000000001AAA", OwnerId: owner, AccountId: "001000000000001AAA" },
    { Id: "003000000000002AAA", OwnerId: owner, AccountId: account },
  ]);
  // The template shows only the account's owner, so the plan has to add `Name` to what is read of
  // the account.
  const lstSortingRec = [
    { queryField: "Account.Name", fieldAPIName: "AccountId", sortingOrder: "ASC", dataType: "REFERENCE" },
  ];
  describe(
    { alias: "PEOPLE", object_name: "Contact", header_ref_fld: "OwnerId" },
    [{ FN: "AccountId", TYP: "reference", RLN: "Account", ROBJ: "Account", RFN: "OwnerId", RTYP: "string" }],
    { advanced_options: JSON.stringify({ lstSortingRec }) },
  );
  const [people] = await read(owner);
  // "Abel" comes before "O'Neill". Sorting by the account's id, or keeping the order in which the
  // contacts were stored, would give the opposite.
  expect(people!.Records.map(({ AccountId }) => AccountId)).toEqual([account, "001000000000001AAA"]);
});

it("sorts whole numbers by their size, although they are stored as texts", async () => {
  device.run(`ALTER TABLE ${LINE} ADD COLUMN Minutes VARCHAR`);
  device.run(`INSERT INTO ${LINE} (Id, ZAVAZ__Service_Order__c, Minutes)
    VALUES ('a0L000000000001AAA', '${FIRST}', 240), ('a0L000000000002AAA', '${FIRST}', 90)`);
  // As texts, "240" would come before "90". The data type of the criterion is what asks for a
  // comparison by size, while the values that are returned stay texts.
  const lstSortingRec = [{ fieldAPIName: "Minutes", sortingOrder: "ASC", dataType: "INTEGER" }];
  const component = { advanced_options: JSON.stringify({ lstSortingRec }) };
  describe({ alias: "LABOUR", object_name: LINE, header_ref_fld: "ZAVAZ__Service_Order__c" }, [], component);
  expect((await read())[0]!.Records.map(({ Minutes }) => Minutes)).toEqual(["90", "240"]);
});

// In each case the order and the customer's row hold different ids of the same customer, one local
// and one from the server. The reference can only be followed through the pair that is registered
// first.
it.each([
  ["the order", "001000000000009AAA", "001_local_1"],
  ["the customer", "001_local_1", "001000000000009AAA"],
])("names a new customer while a sync has given its id only to %s", async (_, named, Id) => {
  addOpenRecordRemoteId("001_local_1", "001000000000009AAA");
  device.fill("Account", [{ Id, Name: "Newcomer" }]);
  device.run(`UPDATE ${ORDER} SET ZAVAZ__Company__c = '${named}'`);
  const company = { FN: "ZAVAZ__Company__c", TYP: "reference", RLN: "Company", ROBJ: "Account", RFN: "Name" };
  describe({ alias: "WO", object_name: ORDER, header_ref_fld: "Id" }, [company]);
  expect((await read())[0]!.Records).toMatchObject([{ Company: { Name: "Newcomer" } }]);
});

it("knows the number of a case that stays on the server", async () => {
  const id = "500000000000001AAA";
  // The default gives the orders that are already stored this case, without an update.
  device.run(`ALTER TABLE ${ORDER} ADD COLUMN Case__c VARCHAR DEFAULT '${id}'`);
  device.fill("SFRecordName", [{ Id: id, Name: "00001031" }]);
  // Asks for `CaseNumber`, not `Name`: for a case, the recorded name is its number.
  const number = { FN: "Case__c", TYP: "reference", RLN: "Case", ROBJ: "Case", RFN: "CaseNumber" };
  describe({ alias: "WO", object_name: ORDER, header_ref_fld: "Id" }, [number]);
  expect((await read())[0]!.Records).toMatchObject([{ Case: { CaseNumber: "00001031" } }]);
});

it("takes the latest of a template's files, and says so when there is none", async () => {
  // Lists a file and stores it with its own name as content, so that the template in the answer
  // tells which file was read.
  const file = (name: string, last_modified_date: string) => {
    const file_path = `{DownloadDirectory}/${name}`;
    device.files.set(file_path, name);
    device.fill("SFAttachments", [{ Id: name, parent_id: "a2T1", file_path, last_modified_date }]);
  };
  expect(await ask(GetTemplate, REPORT)).toBe(false);
  file("new.html", "2026-03-05 10:00:00");
  // The older file is added last, so picking the last row instead of the latest date would be
  // noticed.
  file("old.html", "2026-03-05 09:00:00");
  expect(await ask(GetTemplate, REPORT)).toEqual({ Template: "new.html" });
  device.files.delete("{DownloadDirectory}/new.html"); // a sync has listed the file, but was cut off before the download
  expect(await ask(GetTemplate, REPORT)).toEqual({ Template: "old.html" });
  // The rows still list both files, but neither can be read, which counts as having no template.
  device.files.clear();
  expect(await ask(GetTemplate, REPORT)).toBe(false);
  expect(await ask(GetTemplate, { processId: "Nothing" })).toBe(false);
});

it("finds the pictures that a template names by their addresses at the org", async () => {
  device.run("CREATE TABLE Document (Id TEXT, DeveloperName TEXT)");
  device.fill("Document", [{ Id: "015000000000001AAA", DeveloperName: "Pump" }]);
  const address = "/servlet/servlet.FileDownload?file=015000000000001";
  // What replaces the address. It goes to the end of the tag, while the other attributes stay as
  // they were.
  const picture = `klor-data="{{$F.IMAGE('Pump')}}">`;
  // Pairs of what is written and what should be read; a single entry must stay unchanged. The tags
  // vary in case, quotes and host, give the id with 15 or 18 characters, and have a ">" inside an
  // attribute, which must not end the tag. The last entry has the address in plain text, not in an
  // image.
  const pictures = [
    [`<img alt="a > b" src="${address}" width="90"/>`, `<img alt="a > b" width="90" ${picture}`],
    [`<IMG SRC='https://office.invalid${address}AAA&amp;oid=00D1'>`, `<IMG ${picture}`],
    ['<img src="https://office.invalid/logo.png">'],
    [`<img src="${address.replace("1", "2")}">`], // deleted at the org
    [`<p>src="${address}"</p>`],
  ] as const;
  device.files.set("{DownloadDirectory}/report.html", pictures.map(([written]) => written).join("\n"));
  device.fill("SFAttachments", [{ Id: "1", parent_id: "a2T1", file_path: "{DownloadDirectory}/report.html" }]);
  const Template = pictures.map(([written, read = written]) => read).join("\n");
  expect(await ask(GetTemplate, REPORT)).toEqual({ Template });
});

it("answers all of a document or nothing, whichever read fails", async () => {
  const [type, belongs] = ["ZAVAZ__Line_Type__c", "ZAVAZ__Service_Order__c"];
  // One of the two lines qualifies, so an answer that skipped a failed check of the conditions
  // would differ from the whole one.
  device.fill(LINE, [
    { Id: "a0L000000000001AAA", [belongs]: SECOND, [type]: "Parts" },
    { Id: "a0L000000000002AAA", [belongs]: SECOND, [type]: "Labor" },
  ]);
  device.fill("SFExpression", [{ expression_id: "EXP_PARTS" }]);
  const condition = { source_field_name: type, field_type: "PICKLIST", operator: "eq", value: "Parts" };
  device.fill("SFExpressionComponent", [{ expression_id: "EXP_PARTS", sequence: "1", ...condition }]);
  const company = { FN: "ZAVAZ__Company__c", TYP: "reference", RLN: "Company", ROBJ: "Account", RFN: "Name" };
  describe({ alias: "WO", object_name: ORDER, header_ref_fld: "Id" }, [company]);
  describe({ alias: "PARTS", object_name: LINE, header_ref_fld: belongs }, [], { expression_id: "EXP_PARTS" });
  // objects and fields that are hidden from the technician, or were never configured, aren't a failure
  describe({ alias: "BY_HIDDEN", object_name: LINE, header_ref_fld: "Secret__c" }, []);
  describe({ alias: "HIDDEN", object_name: "Secret__c", header_ref_fld: belongs }, []);
  describe({ alias: "NONE", object_name: LINE, header_ref_fld: belongs }, [], { expression_id: "EXP_GONE" });
  // Waits for all four answers even if some are rejected, since each is judged on its own.
  const readDocument = () =>
    Promise.allSettled([
      readAll(SECOND),
      ask(GetDocumentMetadata, REPORT),
      ask(DescribeObject, { objectName: "Account" }),
      ask(DescribeObject, { objectName: "Secret__c" }),
    ]);
  // The answers without any failure, against which the rounds below are compared.
  const whole = await readDocument();
  expect(whole.map(({ status }) => status)).not.toContain("rejected");
  expect((await read(SECOND)).map(({ Records }) => Records.length)).toEqual([1, 1]);

  // Each round lets one more request succeed before the device fails. An operation may then
  // reject, but if it answers, the answer must equal the complete one, so a failed read can't pass
  // for an empty list or a missing name.
  for (let requests = 0, isDone = false; !isDone; requests++) {
    // Without this, a later round could take from memory what an earlier one had read, and the
    // failing request would not be reached.
    resetAllJSCaches();
    device.requestsBeforeFailure = requests;
    for (const [at, answer] of (await readDocument()).entries()) {
      if (answer.status === "fulfilled") expect(answer, `request ${requests} fails`).toEqual(whole[at]);
    }
    // If the count hasn't dropped below zero, the round got by without reaching the failure, so
    // every request has had its turn to fail.
    isDone = device.requestsBeforeFailure >= 0;
  }
});
