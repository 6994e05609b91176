/*
 * Downloads four sections of the org's configuration the way a device does, and checks that ids
 * named in one table exist in the table they point to. The first download is kept in `all`, where
 * `valuesOf` looks up single columns, also inside JSON texts. Later tests download again under
 * other switches and compare with it or look for certain rows. They share one org and its data, so
 * a test that changes a switch or a condition has to put it back before the next one starts.
 */
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { expressionConditionRows } from "#org/configuration/conditions";
import { readData } from "#org/data-files";
import { type Org, startOrg } from "#org/org";
import { type Device, takeDevice } from "#org/testing/device";

type Lists = Awaited<ReturnType<Device["configuration"]>>;

let org: Org;
let all: Lists;

beforeAll(async () => {
  org = await startOrg();
  all = await download(org);
});
afterAll(() => org.stop());

async function download(from: Org, username?: string): Promise<Lists> {
  const device = await takeDevice(from, username);
  const sections = ["CONFIGURATION", "SETTINGS", "RECORD_TYPES", "PRICE_METADATA"];
  // The sections are fetched at the same time but merged in the order of the list, so if two of
  // them held a table of the same name, the later section would win.
  return Object.assign({}, ...(await Promise.all(sections.map((section) => device.configuration(section)))));
}

/** All values of a column that aren't empty. With `name`, the column holds JSON, and its members of that name are returned. */
function valuesOf(table: string, column: string, name?: string): unknown[] {
  // A table that wasn't downloaded throws here instead of passing as an empty column.
  const values = all[table]!.map((row) => row[column]).filter((value) => value !== "");
  if (!name) return values;
  const found: unknown[] = [];
  for (const text of values) {
    // The reviver only serves to walk through the JSON, since it is called for members at any
    // depth. It has to return the value, because a member for which it returns undefined is
    // removed before the object around it is visited.
    JSON.parse(String(text), (key, value) => {
      if (key === name && value) found.push(value);
      return value;
    });
  }
  return found;
}

describe("whatever the configuration names is there", () => {
  // A row reads: table, column, member name within the column's JSON, other table, other column.
  // An empty member name makes `valuesOf` return the column's plain values. The row with
  // `dtlLayoutId`, for example, gathers that member from all page layouts and looks for each value
  // among the `layout_id`s of SFProcessComponent.
  it.each([
    ["SFProcess", "page_layout_id", "", "SFPageLayout", "page_layout_id"],
    ["SFProcess", "doc_template_id", "", "SFDocTemplate", "Id"],
    ["SFProcessComponent", "process_id", "", "SFProcess", "process_id"],
    ["SFProcessComponent", "expression_id", "", "SFExpression", "expression_id"],
    ["SFProcessComponent", "value_mapping_id", "", "SFObjectMappingComponent", "object_mapping_id"],
    ["SFProcessComponent", "object_mapping_id", "", "SFObjectMappingComponent", "object_mapping_id"],
    ["SFProcessComponent", "doc_template_detail_id", "", "SFDocTemplateDetail", "Id"],
    ["SFPageLayout", "page_data", "dtlLayoutId", "SFProcessComponent", "layout_id"],
    ["SFPageLayout", "page_data", "ZAVAZ__Named_Search__c", "SFNamedSearch", "search_sfid"],
    ["SFPageLayout", "page_data", "ZAVAZ__Field_Mapping__c", "SFObjectMappingComponent", "object_mapping_id"],
    ["SFPageLayout", "page_data", "ZAVAZ__Question__c", "SFQuestionBank", "Id"],
    ["SFPageLayout", "page_data", "ZAVAZ__Code_Snippet__c", "ZAVAZ__Code_Snippet__c", "Id"],
    ["SFLinkedProcess", "source_detail", "", "SFProcessComponent", "Id"],
    ["SFLinkedProcess", "target_header", "", "SFProcess", "process_id"],
    ["SFSourceUpdate", "target_process_node", "", "SFProcessComponent", "Id"],
    ["SFWizard", "expression_id", "", "SFExpression", "expression_id"],
    ["SFWizardComponent", "expression_id", "", "SFExpression", "expression_id"],
    ["SFQuestionBank", "Response_Set", "", "SFQBResponseSet", "Id"],
    ["Attachment", "ParentId", "", "SFDocTemplate", "Id"],
  ])("%s.%s %s → %s", (table, column, name, otherTable, otherColumn) => {
    const named = valuesOf(table, column, name);
    // Without this, a column with no values would pass, as any array contains all of an empty one.
    expect(named).not.toEqual([]);
    expect(valuesOf(otherTable, otherColumn)).toEqual(expect.arrayContaining(named));
  });
});

it("has no conditions between two fields outside of rules, since devices would never find them met", () => {
  // The test counts on `readData` handing out the same object that `expressionConditionRows`
  // reads, so that the pushed condition is seen there.
  const { conditions } = readData<Record<string, { conditions: string[] }>>("configuration/expressions")["EXP_OPEN"]!;
  conditions.push("CreatedDate lt LastModifiedDate field");
  expect(expressionConditionRows).toThrow('EXP_OPEN: only rules compare two fields, so "CreatedDate lt');
  conditions.pop();
});

it("every process has exactly one record that it works on", () => {
  const targets = all["SFProcessComponent"]!.filter((row) => row["component_type"] === "TARGET");
  // Equal lists mean the same order too: a process without a target, with two of them, or out of
  // turn fails.
  expect(targets.map((row) => row["process_id"])).toEqual(valuesOf("SFProcess", "process_id"));
});

it("comes in pages of any size, and names empty tables too", async () => {
  // Small pages split the tables over many answers, yet rows and their order must come out as in
  // the first download. A table that is an empty list in one download must also be there in the
  // other.
  org.switches.pageSize = 7;
  expect(await download(org)).toEqual(all);
  org.switches.pageSize = 2000;
});

it("speaks the technician's language, and changes with the org's switches", async () => {
  org.switches.secondSettings = true;
  org.switches.newerConfiguration = "2026-01-31T09:00:00.000+0000";
  const changed = await download(org, "de@demo.example");
  // Reset before the first expectation, so that a failing one doesn't leave the shared org with
  // these switches.
  Object.assign(org.switches, { secondSettings: false, newerConfiguration: undefined });
  expect(changed["MobileDeviceTags"]).toContainEqual({ module_id: "IPAD", tag_id: "IPAD006_TAG232", value: "Tag" });
  expect(changed["MobileDeviceTags"]).toContainEqual({ module_id: "DPXDELIVERY", tag_id: "TAG094", value: "AM" });
  expect(changed["MobileDeviceSettings"]).toContainEqual({ setting_id: "GLOB001_GBL025", value: "Tarvonel Event" });
  expect(changed["SFProcess"]!.map((row) => row["process_name"])).toContain("Arbeitsauftrag ändern");
  // The layouts are JSON texts, so this finds the name only if it is written without spaces around
  // the colon.
  expect(changed["SFPageLayout"]!.map((row) => row["page_data"]).join()).toContain('"ZAVAZ__Name__c":"Ersatzteile"');
  const says = changed["SFProcessBusinessRule"]!.map((row) => row["error_msg"]);
  expect(says).toContain("Das Ende liegt vor dem Beginn.");
  expect(changed["SFQBResponseSet"]).toContainEqual({ Id: "RS_YESNO", Response_Set_Values: "Ja;Nein" });
});
