/*
 * Checks what pages get when they open: layouts with their rules and lookups, descriptions of
 * objects, checklists, values for new lines, and settings. The tests put their questions through
 * `ask` and change the tables of one shared device beneath them with SQL. A built layout is kept
 * in ClientCache, so a test that changes what a layout is made from deletes the kept one before it
 * asks again. Failures are staged through the device's `refused` table and its request counters,
 * which have to be set back because the following tests use the same device.
 */
import { beforeAll, describe, expect, it, onTestFinished } from "vitest";
import { packageField } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { GetWizardInfo } from "../dpwdeliveryoperations/get-wizard-info.ts";
import {
  CloseProcess,
  DescribeObject,
  GetDetailMappedInfo,
  GetPageLayout,
  GetRecordTypes,
  GetTemplateData,
  RetrieveSettings,
} from "../dpxdeliveryoperations.ts";
import type { Row } from "../tables.ts";
import { resetAllJSCaches } from "../utils/cache/memory-cache.ts";
import { update } from "../utils/statements.ts";
import { Data, SyncData } from "../utils.ts";
import { ListAttachments } from "./files/list-attachments.ts";
import { getRecordTemplate } from "./lines/record-templates.ts";
import { GetLookupConfig } from "./lookup/get-lookup-config.ts";
import { fieldsIn } from "./page-layout/sections.ts";
import type { PageLayoutDocument } from "./page-layout.ts";

const ORDER = "ZAVAZ__Service_Order__c";
const WORK_ORDER = "a0W000000000001EAA";

const { org, device } = await startDevice();

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
});

/**
 * A layout that can't be given arrives as an ordinary reply with `error` in it and not as a
 * rejection, so the tests read `error` next to the page.
 */
const layoutOf = (processId: string) =>
  ask(GetPageLayout, { processId }) as PromiseLike<PageLayoutDocument & { error?: string }>;
/**
 * Deletes the stored layout, so that the next `layoutOf` builds it from the configuration tables.
 * Without this, a test that has changed those tables would get the layout from before its change.
 */
const forget = (processId: string) =>
  device.run(`DELETE FROM ClientCache WHERE key = 'PURGE_ON_CONFIG_SYNC.GetPageLayout_${processId}'`);

describe("the layout of a page", () => {
  it("is there for every process, with all that its fields need", async () => {
    for (const process of device.read<Row<"SFProcess">>("SELECT * FROM SFProcess WHERE page_layout_id <> ''")) {
      const { response, processTitle, page, error } = await layoutOf(process.process_unique_id);
      expect([error, response?.dpxProcessType, processTitle]).toEqual([
        undefined,
        process.process_type,
        process.process_name,
      ]);
      const fields = [...fieldsIn(page.header.sections), ...fieldsIn(page.details)];
      // A field is ready if it has both a question and the question's details, or neither. If it
      // names a mapping, the page must also bring that mapping with at least one field in it.
      const isReady = (field: object) => {
        const mapping = packageField(field, "Field_Mapping__c");
        return (
          Boolean(packageField(field, "Question__c")) === Boolean(packageField(field, "QuestionInfoJSON__c")) &&
          (!mapping || page.lstObjectMapInfo!.some(({ mapId, objectMap }) => mapId === mapping && objectMap.fields[0]))
        );
      };
      // Comparing the fields that aren't ready with an empty list makes a failure show which ones
      // they are.
      expect(fields.filter((field) => !isReady(field))).toEqual([]);
      const questions = fields.map((field) => packageField(field, "QuestionInfoJSON__c") ?? "");
      expect(questions.join()).not.toContain('""'); // long checklists only just fit into the field that stores them
    }
    const report = { error: "This can't be shown until the office changes it: Service Report" }; // has no page
    expect(await layoutOf("WO_REPORT")).toEqual(report);
  });

  it("names the rules of the record and of its lines, and what can be opened from these", async () => {
    const { page, response, lookupDisplayFieldMap } = await layoutOf("WO_EDIT");
    // Turns each rule into one row: whether it is for the record or a line, its alias, and then
    // one entry per condition. A condition without an operator is shown by its formula. A rule
    // with two conditions thus reads "record", null, "eq", "isnull".
    const rules = page.businessRules!.map(({ aliasName, ruleInfo }) => [
      packageField(ruleInfo.bizRule, "Source_Object_Name__c") === ORDER ? "record" : "line",
      aliasName,
      ...ruleInfo.bizRuleDetails.map((each) => packageField(each, "Operator__c") || packageField(each, "Formula__c")),
    ]);
    // The order of the rows counts too. A rule for lines stands here once for each alias, so "gt"
    // and "le" appear for both WO_PARTS and WO_ORDERED. The products of the lines come before the
    // sum on the record.
    expect(rules).toEqual([
      ["record", null, "eq", "isnull"],
      ["record", null, "lt"],
      ["record", null, "eq", "isnull", "eq"],
      ["line", "WO_PARTS", "gt"],
      ["line", "WO_ORDERED", "gt"],
      ["line", "WO_PARTS", "le"],
      ["line", "WO_ORDERED", "le"],
      ["line", "WO_LABOUR", "lt"],
      ["line", "WO_LABOUR", "eq"],
      ["line", "WO_LABOUR", "isnotnull", "isnull"],
      ["line", "WO_PARTS", expect.stringContaining("$MULTIPLY")],
      ["line", "WO_ORDERED", expect.stringContaining("$MULTIPLY")],
      ["record", null, expect.stringContaining("$SUMOF")],
    ]);
    // There is one list for each of the three details, and an empty one where no process can be
    // opened from the lines.
    expect(page.details.map(({ linkedProcesses }) => linkedProcesses)).toEqual([
      [{ title: "Edit line", processId: "LINE_EDIT", sequence: 1 }],
      [],
      [],
    ]);
    expect(response.stringMap.slice(1)).toContainEqual(
      expect.objectContaining({ key: "DL_WO_EDIT_PARTS", value: "ZAVAZ__Service_Order__c" }),
    );
    // The map gives the field that represents a referred record. For a case that is its number,
    // not a field called Name.
    expect(lookupDisplayFieldMap!.head).toMatchObject({ ZAVAZ__Case__c: "CaseNumber" });
  });

  it("holds all conditions of a rule, also where the office has numbered none", async () => {
    const before = (await layoutOf("WO_EDIT")).page.businessRules!;
    // With every sequence blank, code that kept the conditions of a rule by their sequence would
    // be left with one per rule.
    device.run("UPDATE SFExpressionComponent SET sequence = ''");
    forget("WO_EDIT");
    const { businessRules } = (await layoutOf("WO_EDIT")).page;
    // Compares how many conditions each rule has, such as 2, 1 and 3 for the first three rules of
    // WO_EDIT.
    const counts = (rules: typeof before) => rules.map(({ ruleInfo }) => ruleInfo.bizRuleDetails.length);
    expect(counts(businessRules!)).toEqual(counts(before));
  });

  it("takes one read when it is opened again, whatever the page did with it, and brings the templates of lines", async () => {
    const first = await layoutOf("WO_EDIT");
    // The text has to be taken before the next line changes the object, since it stands for the
    // layout as it was delivered.
    const asText = JSON.stringify(first);
    first.response.dpxProcessType = "VIEW RECORD"; // somebody else has the record open
    const key = "PURGE_ON_CONFIG_SYNC.GetPageLayout_";
    // Copies the stored layout to a process id that no page has asked for yet. Opening WO_AGAIN
    // must therefore go to the database, and it must find the layout without the change made to
    // `first`.
    device.run(`INSERT INTO ClientCache SELECT '${key}WO_AGAIN', value FROM ClientCache WHERE key = '${key}WO_EDIT'`);
    device.requestsLeft = 100;
    expect(JSON.stringify(await layoutOf("WO_AGAIN"))).toBe(asText);
    // One request of the 100 is used up, which leaves 99. Building the layout from its tables
    // would take more.
    expect(device.requestsLeft).toBe(99);
    device.requestsLeft = Number.POSITIVE_INFINITY;

    // Templates are fetched without waiting, by process and alias, so the stored layout must have
    // brought them along when WO_AGAIN was opened. The labour lines have no template, which gives
    // undefined and no failure.
    expect(getRecordTemplate("WO_AGAIN", "DL_WO_EDIT_PARTS")).toMatchObject({ ZAVAZ__Line_Type__c: "Parts" });
    expect(getRecordTemplate("WO_AGAIN", "DL_WO_EDIT_LABOUR")).toBeUndefined();
  });

  it.each(["SFProcessBusinessRule", "SFObjectMappingComponent", "SFObjectDescribe"])(
    "does without %s while that can't be read, and has everything the next time",
    async (table) => {
      // The complete layout is read from the device as it is now, because earlier tests may have
      // changed its configuration.
      const whole = JSON.stringify(await layoutOf("WO_EDIT"));
      forget("WO_EDIT");
      device.refused = table;
      const { page, error } = await layoutOf("WO_EDIT");
      device.refused = undefined;
      expect([error, page.details.length]).toEqual([undefined, 3]);
      // Nothing is forgotten before this second question. It would get the incomplete layout again
      // if that had been stored, so this shows that a layout built during a failed read isn't
      // kept.
      expect(JSON.stringify(await layoutOf("WO_EDIT"))).toBe(whole);
    },
  );

  it("isn't there for a checklist whose questions can't be read, which would then be stored without them", async () => {
    forget("CL_SAFETY");
    device.refused = "SFQuestionBank";
    const { error } = await layoutOf("CL_SAFETY");
    device.refused = undefined;
    expect(error).toContain("busy");
  });

  it("keeps the answers apart where a checklist asks the same in two sections", async () => {
    // The quotes are part of the search, so only the whole name "Q7" is replaced. Q4 then stands
    // in the fourth and the seventh place.
    device.run(`UPDATE SFPageLayout SET page_data = replace(page_data, '"Q7"', '"Q4"')
      WHERE page_layout_id = 'PL_CL_SAFETY'`);
    forget("CL_SAFETY");
    const { page } = await layoutOf("CL_SAFETY");
    const infos = fieldsIn(page.header.sections).map((field) => packageField(field, "QuestionInfoJSON__c"));
    const names = infos.map((info) => JSON.parse(String(info)).question.questionID);
    // The first Q4 keeps its id and the second becomes Q4_2. With the same id, the two answers
    // couldn't be told apart.
    expect(names).toEqual(["Q1", "Q2", "Q3", "Q4", "Q5", "Q6", "Q4_2", "Q8"]);
  });

  it("offers the answers that rules compare, also where the office writes their list with blanks", async () => {
    // Splitting this list at its semicolons gives "Yes", " No" with a blank in front, and an empty
    // rest. The page must offer the first two without the blank, and nothing for the rest.
    device.run("UPDATE SFQBResponseSet SET Response_Set_Values = 'Yes; No;' WHERE Id = 'RS_YESNO'");
    forget("CL_SAFETY");
    const { page } = await layoutOf("CL_SAFETY");
    const info = packageField(fieldsIn(page.header.sections)[0]!, "QuestionInfoJSON__c");
    const offered = JSON.parse(String(info)).questionResponses.map(({ response }: { response: string }) => response);
    expect(offered).toEqual(["Yes", "No"]);
  });

  it("finds the fields that rules, formulas and lookups read and write in another letter case", async () => {
    // The page is read before the names change, since it is what the new layout is compared with.
    const { page } = await layoutOf("WO_EDIT");
    // A value is lowered only where it names a field. Any other value belongs to the rule as it is
    // written, and changing it would make the rules differ from those read before.
    device.run(`UPDATE SFExpressionComponent SET source_field_name = lower(source_field_name),
      value = CASE parameter_type WHEN 'Field Value' THEN lower(value) ELSE value END,
      formula = replace(formula, 'Estimated_Line', 'ESTIMATED_line')`);
    device.run(`UPDATE SFObjectMappingComponent SET target_field_name = lower(target_field_name),
      source_field_name = lower(source_field_name), preference_2 = lower(preference_2)`);
    forget("WO_EDIT");
    const { businessRules, lstObjectMapInfo } = (await layoutOf("WO_EDIT")).page;
    expect([businessRules, lstObjectMapInfo]).toEqual([page.businessRules, page.lstObjectMapInfo]);
  });

  it("is there for a page that has next to nothing", async () => {
    // The section has null in place of its fields, the detail has no fields at all, and the header
    // names neither events nor buttons. The layout must turn each of these into an empty list, so
    // that a page can go through them without checking.
    const page_data = JSON.stringify({
      header: { headerLayout: {}, sections: [{ fields: null }] },
      details: [{ DetailLayout: {} }],
    });
    device.run(update("SFPageLayout", { page_data }, { page_layout_id: "PL_LOC_VIEW" }));
    forget("LOC_VIEW");
    const { page } = await layoutOf("LOC_VIEW");
    expect(page).toMatchObject({
      header: { sections: [{ fields: [] }], pageEvents: [], buttons: [] },
      details: [{ fields: [] }],
    });
  });

  it("has the fields whose names it writes in another letter case", async () => {
    const names = async () => {
      forget("WO_EDIT");
      const { page } = await layoutOf("WO_EDIT");
      return [...fieldsIn(page.header.sections), ...fieldsIn(page.details)].map((field) =>
        packageField(field, "Field_API_Name__c"),
      );
    };
    const before = await names();
    const rename = (from: string, to: string) =>
      device.run(`UPDATE SFPageLayout SET page_data = replace(page_data, '"${from}"', '"${to}"')`);
    // For example, ZAVAZ__City__c becomes zavaz__CITY__C in the page data, while the describe
    // keeps its own spelling. The layout must return the names as they were before.
    for (const name of ["City__c", "Actual_Price2__c"]) rename(`ZAVAZ__${name}`, `zavaz__${name.toUpperCase()}`);
    expect(await names()).toEqual(before);
    for (const name of ["City__c", "Actual_Price2__c"]) rename(`zavaz__${name.toUpperCase()}`, `ZAVAZ__${name}`);
  });

  it("locks references to objects that the device doesn't know", async () => {
    // Builds the layout anew each time and returns the names of the fields that are read-only in
    // its header.
    const locked = async () => {
      forget("WO_EDIT");
      const { page } = await layoutOf("WO_EDIT");
      const fields = fieldsIn(page.header.sections).filter((field) => packageField(field, "Readonly__c"));
      return fields.map((field) => packageField(field, "Field_API_Name__c"));
    };
    const before = await locked();
    device.run("UPDATE SFObjectDescribe SET object_name = 'Hidden' WHERE object_name = 'Case'");
    const after = await locked();
    // The describe gets its name back before the check, so that a failed expectation doesn't leave
    // the object unknown to the tests that follow.
    device.run("UPDATE SFObjectDescribe SET object_name = 'Case' WHERE object_name = 'Hidden'");
    // Fields that were locked before are left out, since they are read-only for other reasons.
    expect(after.filter((name) => !before.includes(name))).toEqual(["ZAVAZ__Case__c"]);
  });
});

describe("an object", () => {
  it("offers its record types with their choices, also if nobody has described it yet", async () => {
    const types = await ask(GetRecordTypes, { objectName: ORDER });
    expect(types.map(({ name, fixedName }) => [name, fixedName])).toEqual([
      ["Service", "Service"],
      ["New installation", "Installation"],
    ]);
    // Picks the priorities that each type allows, in the order of the types: 0 to 3 for a service,
    // but only 0 and 1 for an installation.
    const priorities = types.map(({ picklistsForRecordType }) =>
      picklistsForRecordType!.find(({ picklistName }) => picklistName === "ZAVAZ__Priority__c"),
    );
    expect(priorities.map((each) => each!.picklistValues)).toEqual([[{ value: "0;1;2;3" }], [{ value: "0;1" }]]);
  });

  it("is described to each page anew, so that none changes what others see", async () => {
    const describe = await ask(DescribeObject, { objectName: ORDER });
    const asText = JSON.stringify(describe);
    // Empties the list in the copy that this page has received. If the next page were given the
    // same object, it would find no fields.
    describe.fields.length = 0;
    expect(JSON.stringify(await ask(DescribeObject, { objectName: ORDER }))).toBe(asText);
  });

  it("that the device doesn't know has neither fields nor record types", async () => {
    expect(await ask(DescribeObject, { objectName: "Secret__c" })).toMatchObject({ label: "Secret__c", fields: [] });
    expect(await ask(GetRecordTypes, { objectName: "Secret__c" })).toEqual([]);
  });
});

describe("the checklists of a record", () => {
  // Returns the error together with the list, because a failure is reported inside the data and
  // doesn't reject the question.
  const listOf = async (recordId: string) => {
    const data = await ask(GetTemplateData, { recordId });
    const { fieldvalue } = data.getRawValues()["LIST_SECTION_FIELD_ID"] as { fieldvalue: { value: object[] } };
    return { error: data.getError(), id: data.getTargetRecordId(), checklists: fieldvalue.value };
  };

  it("are those that can be started, and then those that were answered", async () => {
    // A stored checklist without a status must be listed as "In Progress", as the third entry
    // below shows.
    device.run("UPDATE ZAVAZ__Checklist__c SET ZAVAZ__Status__c = '' WHERE Id = 'a5C000000000001EAA'");
    const { id, checklists } = await listOf("a0W000000000001EAA");
    expect(id).toBe("a0W000000000001EAA");
    // The order matters: first the two that can be started, then the three that are stored. A
    // process can appear in both parts, as CL_SAFETY and CL_VAN do.
    expect(checklists).toMatchObject([
      { processId: "CL_SAFETY", status: "Qualified" },
      { processId: "CL_VAN", status: "Qualified" },
      { processId: "CL_SAFETY", status: "In Progress", targetId: "a5C000000000001EAA" },
      { processId: "CL_VAN", status: "Completed", completionDate: expect.stringMatching(/^\d{4}-/) },
      { processId: "CL_VAN", status: "Completed" },
    ]);
  });

  // The five are two checklists to start and three stored ones. Without the field that ties a
  // stored checklist to its record, the three can't be found and two are left.
  it.each([
    ["how far they are", "ZAVAZ__Status__c", 5],
    ["when they were completed", "ZAVAZ__Completed_On__c", 5],
    ["which record they are for", "ZAVAZ__What_Id__c", 2],
  ])("are there also where the office hides %s", async (_, field, count) => {
    // Renames the column in the table and in the describe alike, so that the two agree and the
    // field is simply unknown under its usual name.
    const rename = (from: string, to: string) => {
      device.run(`ALTER TABLE ZAVAZ__Checklist__c RENAME COLUMN ${from} TO ${to}`);
      device.run(`UPDATE SFObjectDescribe SET object_describe = replace(object_describe, '"${from}"', '"${to}"')
        WHERE object_name = 'ZAVAZ__Checklist__c'`);
    };
    rename(field, "Hidden__c");
    const { error, checklists } = await listOf("a0W000000000001EAA");
    rename("Hidden__c", field);
    expect([error, checklists.length]).toEqual([undefined, count]);
  });

  it("are none, and no failure, for a technician who may not see any", async () => {
    // Here the whole table disappears under another name, along with its describe. The metadata is
    // read again after each renaming, so that the device knows the objects as they are now.
    const rename = async (table: string, hidden: string) => {
      device.run(`ALTER TABLE ${table} RENAME TO ${hidden}`);
      device.run(`UPDATE SFObjectDescribe SET object_name = '${hidden}' WHERE object_name = '${table}'`);
      await device.readMetadata();
    };
    await rename("ZAVAZ__Checklist__c", "Hidden__c");
    const { error, checklists } = await listOf("a0W000000000001EAA");
    await rename("Hidden__c", "ZAVAZ__Checklist__c");
    expect([error, checklists]).toEqual([undefined, []]);
  });

  it("leave out those that the record doesn't qualify for", async () => {
    // Three of the five entries belong to CL_VAN, one to start and two completed. Two remain once
    // the record no longer qualifies for it.
    device.run("UPDATE SFProcessComponent SET expression_id = 'EXP_CLOSED' WHERE Id = 'C_CL_VAN'");
    expect((await listOf("a0W000000000001EAA")).checklists).toHaveLength(2);
  });

  it("come with the reason when they can't be read", async () => {
    device.refused = "ZAVAZ__Checklist__c";
    const { error, checklists } = await listOf("a0W000000000001EAA");
    device.refused = undefined;
    expect([error, checklists]).toEqual(["The device is busy", []]);
  });
});

// Each entry completes the title of the test and holds the question to be asked again and again,
// with the failure at a later read each time.
it.each<[string, () => PromiseLike<unknown>]>([
  ["its rules and mappings", () => layoutOf("WO_EDIT")],
  ["its fields", () => ask(DescribeObject, { objectName: ORDER })],
  ["the values of new lines", () => ask(GetDetailMappedInfo, { processId: "WO_EDIT", alias: "DL_WO_EDIT_PARTS" })],
  ["what its lookups find", () => ask(GetLookupConfig, { ObjectName: "Product2", callType: "DATA" })],
  ["its files", () => ask(ListAttachments, { recordId: WORK_ORDER })],
  [
    "the steps that its record qualifies for",
    async () => {
      const read = () => Data.getRecord({ Id: WORK_ORDER });
      // This read belongs to the test and not to the question, but the staged failure may hit it
      // as well. It is then repeated once, which is enough because only one read fails.
      const Record = await read().then(undefined, read);
      return (await ask(GetWizardInfo, { RecordId: WORK_ORDER, Record })).DPWs;
    },
  ],
])("tells a page %s whichever read fails once", async (_, question) => {
  // Waits for work that is still running, then drops the stored layout and the caches in memory,
  // so that the question has to read everything itself. The counter is set last, so that none of
  // these preparations use it up.
  const answerAfter = async (reads: number) => {
    await device.comeToRest();
    forget("WO_EDIT");
    resetAllJSCaches();
    device.requestsBeforeFailure = reads;
    return JSON.stringify(await question());
  };
  // Runs even if an expectation fails, so that the staged failure can't reach the next test.
  onTestFinished(() => {
    device.requestsBeforeFailure = Number.POSITIVE_INFINITY;
  });
  const whole = await answerAfter(Number.POSITIVE_INFINITY);
  // The counter is still infinite before the first round, hence the check for 0. Afterwards, a
  // counter below zero means that the last round got as far as the failure. A question that takes
  // three reads is asked with 0, 1, 2 and 3 reads before it, and the last of these ends the loop.
  for (let reads = 0; reads === 0 || device.requestsBeforeFailure < 0; reads++) {
    const answer = await answerAfter(reads);
    // A page may be told that something failed, but an answer that reports no error must be
    // complete.
    if (!answer.startsWith('{"error"')) expect(answer, `after ${reads} reads`).toBe(whole);
  }
});

it("tells a page the fixed values of new lines: names in place of ids, and words that it has to interpret", async () => {
  // One case each: an id whose record has a name, an id that stays as it is, a boolean in
  // capitals, and two fields that must not reach the page.
  const mappings = {
    ZAVAZ__Component__c: "a0I000000000001EAA",
    ZAVAZ__Product__c: "01t000000999999AAA",
    ZAVAZ__Use_Price_From_Pricebook__c: "TRUE",
    Hidden__c: "nobody may see this",
    Line_Type__c: "nor this, which only sounds like a field of the package",
  };
  for (const [field, value] of Object.entries(mappings)) {
    device.run(`INSERT INTO SFObjectMappingComponent (object_mapping_id, source_field_name, target_field_name, mapping_value)
      VALUES ('MAP_NEW_PART', '', '${field}', '${value}')`);
  }
  // A mapping without a value and one without a target field must both be passed over: neither
  // appears in the results below.
  device.run(`INSERT INTO SFObjectMappingComponent (object_mapping_id, target_field_name, mapping_value)
    VALUES ('MAP_NEW_PART', 'Name', NULL), ('MAP_NEW_PART', NULL, 'for no field')`);
  const { mappedLiterals, mappedValues } = await ask(GetDetailMappedInfo, {
    processId: "WO_EDIT",
    alias: "DL_WO_EDIT_PARTS",
  });
  // These words depend on the day and the user, so they are passed on unchanged, apart from the
  // values that are ready for use.
  expect(mappedLiterals).toEqual([
    { key: "ZAVAZ__Date_Requested__c", value: "Today" },
    { key: "ZAVAZ__From_Location__c", value: "KLOR.USERTRUNK" },
  ]);
  // Made into an object, the values are compared regardless of their order. ZAVAZ__Line_Type__c is
  // still "Parts", so the mapping for Line_Type__c hasn't been taken for it.
  expect(Object.fromEntries(mappedValues.map(({ key, value }) => [key, value]))).toEqual({
    ZAVAZ__Line_Type__c: "Parts",
    RecordTypeId: "Usage/Consumption",
    ZAVAZ__Actual_Quantity2__c: "1",
    ZAVAZ__Is_Billable__c: "true",
    ZAVAZ__Component__c: "FM-20 No. 1001",
    ZAVAZ__Product__c: "01t000000999999AAA",
    ZAVAZ__Use_Price_From_Pricebook__c: "true",
  });
});

it("gives back only the records of the page that closes, and new ones belong to nobody", async () => {
  SyncData.addOpenRecords("first", ["a0W1"]);
  SyncData.addOpenRecords("second", ["a0W2"]);
  SyncData.setOwnerId("second");
  await ask(CloseProcess, { requesterId: "second" });
  // Only a0W2 is given back, as it was opened for "second". The owner is null again, so records
  // opened later aren't counted as that page's.
  expect([SyncData.getOpenRecords(), SyncData.getOwnerId()]).toEqual([["a0W1"], null]);
});

it("has no settings while they can't be read", async () => {
  const { stringMap } = await ask(RetrieveSettings, { moduleId: "DPX002" });
  expect(stringMap).toContainEqual({ key: "GBL017", value: "Contains" });
  device.refused = "MobileDeviceSettings";
  // The reply keeps its usual form with an empty list, so a page can read it without handling a
  // failure.
  expect(await ask(RetrieveSettings, {})).toEqual({ stringMap: [] });
  device.refused = undefined;
});

it("lets the data sync tell web services of a transaction", async () => {
  const transaction = { recordId: "a0W000000000001EAA", processId: "WO_EDIT", requesterId: "SYNC" };
  const { targetRecord } = await SyncData.getSyncWebServiceData(transaction);
  // Reduces each detail to its parent column and its number of records. The third has none and
  // must still be in the list.
  const sections = targetRecord!.detailRecords.map(({ parentColumnName, records }) => [
    parentColumnName,
    records.length,
  ]);
  expect([targetRecord!.headerRecord.objName, sections]).toEqual([
    ORDER,
    [
      [ORDER, 3],
      [ORDER, 1],
      [ORDER, 0],
    ],
  ]);
});

it("shows pages as a new configuration has them, even if the power goes as soon as it is there", async () => {
  // Opening the page first makes sure that a layout with the old title is stored when the
  // configuration changes.
  expect((await layoutOf("WO_EDIT")).processTitle).toBe("Edit work order");
  org.happen("the configuration changes");
  device.manager.startSync({ type: "CONFIG" });
  const newName = "SELECT process_name FROM SFProcess WHERE process_name = 'Change work order'";
  // Looks every millisecond, so that the restart comes right after the new name is in the table,
  // while the sync may still be busy. The old layout must not outlive that moment.
  await expect.poll(() => device.read(newName), { interval: 1, timeout: 10_000 }).toHaveLength(1);
  device.restart();
  expect((await layoutOf("WO_EDIT")).processTitle).toBe("Change work order");
});
