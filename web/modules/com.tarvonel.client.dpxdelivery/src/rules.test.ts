/*
 * Writes rules, formulas and page changes into the device's tables, then types and saves on an
 * open page to see which messages, values and stored rows come of them. A rule takes three rows
 * tied by one id: `business_rule` in SFProcessBusinessRule puts it on a part of a page, `Id` in
 * SFBusinessRule gives its kind, and `expression_id` in SFExpressionComponent holds its condition
 * or formula. Each test starts an org and a technician of its own and stops both at the end, so it
 * needn't put the configuration back.
 */
import { expect, it } from "vitest";
import { DatetimeUtil } from "#lib/datetimeutils";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { startOrg } from "#org/org";
import { Technician } from "./testing/technician.ts";

const ORDER = "a0W000000000001EAA";

/** Conditions on an order, its parts and its labour, and whether they are met by an installation in Kiel planned for today. */
const CONDITIONS: [node: string, condition: string, isMet: boolean][] = [
  ["ORDER", "RecordTypeId eq Installation", true],
  ["ORDER", "RecordTypeId eq New installation", false], // what the technician reads
  ["ORDER", "OwnerId eq Erik Lund", true],
  ["ORDER", "ZAVAZ__Company__c starts Northfield", true],
  ["ORDER", "ZAVAZ__Case__c isnull", true],
  ["ORDER", "ZAVAZ__Case__c ne 00001026", false], // nothing compares with nothing
  ["ORDER", "ZAVAZ__Order_Type__c eq Repair", true],
  ["ORDER", "ZAVAZ__Order_Type__c eq Repair work", false],
  ["ORDER", "ZAVAZ__Customer_Down__c eq false", true],
  ["ORDER", "ZAVAZ__Customer_Down__c isnull", false],
  ["ORDER", "ZAVAZ__Latitude__c gt 9.5", true],
  ["ORDER", "ZAVAZ__Estimated_Total__c eq 530.00", true],
  ["ORDER", "ZAVAZ__City__c notcontain iel", false],
  ["ORDER", "ZAVAZ__Problem_Description__c contains \n", true],
  ["ORDER", "ZAVAZ__Scheduled_Date_Time__c eq Today", true],
  ["ORDER", "ZAVAZ__Scheduled_Date_Time__c le Yesterday", false],
  ["ORDER", "CreatedDate lt ZAVAZ__Scheduled_Date_Time__c", true],
  ["ORDER", "ZAVAZ__Zip__c eq Ben Carlsen", true], // a formula has just put it there
  ["PARTS", "RecordTypeId eq Usage/Consumption", true],
  ["PARTS", "ZAVAZ__Product__c eq Seal Kit SK-1", true],
  ["PARTS", "ZAVAZ__Actual_Quantity2__c gt 9", true], // 10, which was just typed
  ["PARTS", "ZAVAZ__Actual_Quantity2__c gt 10", false],
  ["PARTS", "ZAVAZ__Date_Requested__c eq Today", true],
  ["PARTS", "ZAVAZ__Line_Type__c eq Labor", false],
  ["PARTS", "ZAVAZ__Work_Description__c eq Seal Kit SK-1", true], // from a formula, too
  ["LABOUR", "ZAVAZ__Activity_Type__c ne Repair", false],
  ["LABOUR", "ZAVAZ__End_Date_and_Time__c ge ZAVAZ__Start_Date_and_Time__c", true],
];

it("finds in an order just what its rules describe", async () => {
  const org = await startOrg();
  const technician = await Technician.start(org);
  const { device } = technician;
  // Rules that the device already has could add messages of their own to the list that is compared
  // at the end.
  device.run("DELETE FROM SFProcessBusinessRule");
  device.run(`UPDATE ZAVAZ__Service_Order__c SET RecordTypeId = '012000000000002AAA' WHERE Id = '${ORDER}'`);
  // for every record that the page's records refer to, the page shows another field than the name
  const column = (name: string) => `"ZAVAZ__Default_Lookup_Column__c":"${name}"`;
  // With the created date shown in place of the name, a condition such as `OwnerId eq Erik Lund`
  // is met only if the rule finds the name by the record's id.
  device.run(`UPDATE SFPageLayout SET page_data = replace(page_data, '${column("Name")}', '${column("CreatedDate")}')`);
  for (const [sequence, [node, condition]] of CONDITIONS.entries()) {
    // `isnull` has no third part, so its value is empty. The `s` flag lets the value be a line
    // break, as in the condition on the problem description; without it the pattern would not
    // match, and the destructuring would throw.
    const [, field = "", operator = "", value = ""] = /^(\S+) (\S+) ?(.*)$/s.exec(condition)!;
    const isField = value.endsWith("__c");
    const parameter_type = isField ? "Field Value" : /day$/.test(value) ? "Constant" : "Value";
    const business_rule = `RULE ${sequence}`;
    const source_object_name = `ZAVAZ__Service_Order${node === "ORDER" ? "" : "_Line"}__c`;
    for (const statement of [
      insertInto("SFProcessBusinessRule", {
        target_manager: "a2P000000000003EAA",
        business_rule,
        process_node_object: node === "ORDER" ? "C_WO_EDIT" : `C_WO_EDIT_${node}`,
        sequence: String(sequence),
        error_msg: condition,
      }),
      insertInto("SFBusinessRule", { Id: business_rule, source_object_name, message_type: "Warning" }),
      insertInto("SFExpressionComponent", {
        expression_id: business_rule,
        sequence: "1",
        source_field_name: field,
        operator,
        value,
        parameter_type,
        expression_type: "Business_Rule",
      }),
    ]) {
      device.run(statement);
    }
  }
  // Two formulas copy a reference into a text field: the contact into the zip code, the product
  // into the line's description. The conditions on these fields are met only if the formulas run
  // before the rules are checked, and put in names instead of ids.
  for (const [node, formula, source_field_name] of [
    ["C_WO_EDIT", "$D.WO.ZAVAZ__Contact__c", "ZAVAZ__Zip__c"],
    ["C_WO_EDIT_PARTS", "$D.WO_PARTS.ZAVAZ__Product__c", "ZAVAZ__Work_Description__c"],
  ] as const) {
    const rule = { target_manager: "a2P000000000003EAA", business_rule: formula, process_node_object: node };
    device.run(insertInto("SFProcessBusinessRule", rule));
    device.run(insertInto("SFBusinessRule", { Id: formula, rule_type: "Field Update Rule" }));
    const expression = { expression_id: formula, expression_type: "Field_Update_Rule", source_field_name, formula };
    device.run(insertInto("SFExpressionComponent", expression));
  }
  const page = await technician.open("WO_EDIT", ORDER);
  expect(page.valueOf("ZAVAZ__Zip__c")).toBe("Anna Brandt");
  const [ben] = device.read<{ Id: string }>("SELECT Id FROM Contact WHERE Name = 'Ben Carlsen'");
  // The value is a date, as the changed layout would show for a contact, so the name `Ben Carlsen`
  // can come only from the key.
  page.type("ZAVAZ__Contact__c", { key: ben!.Id, value: "2026-12-22" });
  page.type("ZAVAZ__Scheduled_Date_Time__c", DatetimeUtil.getTimestampWithSaveFormat());
  // As text, "10" would sort before "9"; that this quantity meets `gt 9` but not `gt 10` needs a
  // comparison of numbers.
  await page.grid("Parts").add({ ZAVAZ__Actual_Quantity2__c: "10" });
  const outcome = await page.save();
  const found =
    "messages" in outcome ? outcome.messages.map((message) => message.replace(/^(Parts|Labour): /, "")) : [];
  // Each message is its condition's own text, so the list must hold just the conditions that are
  // met, once each and in the order of CONDITIONS: rule 2 (the owner) comes before rule 10 (the
  // latitude), though the sequence is stored as text.
  expect(found).toEqual(CONDITIONS.flatMap(([, condition, isMet]) => (isMet ? condition : [])));
  await technician.stop();
  await org.stop();
});

it("checks an answer, and works out another, also where the checklist asks for them a second time", async () => {
  const org = await startOrg();
  const technician = await Technician.start(org);
  const ofRule = (business_rule: string) => ({
    target_manager: "a2P000000000008EAA",
    business_rule,
    process_node_object: "C_CL_SAFETY",
  });
  // The inner replacement turns Q7 into a second Q4, the outer one turns Q6 into a second Q8; the
  // page calls these repeats `Q4_2` and `Q8_2`.
  const twice = `replace(replace(page_data, '"Q7"', '"Q4"'), '"Q6"', '"Q8"')`;
  for (const statement of [
    `UPDATE SFPageLayout SET page_data = ${twice} WHERE page_layout_id = 'PL_CL_SAFETY'`,
    insertInto("SFProcessBusinessRule", { ...ofRule("RULE"), sequence: "1", error_msg: "{{Q4}} bar are too many" }),
    insertInto("SFBusinessRule", { Id: "RULE", source_object_name: "ZAVAZ__Checklist__c", message_type: "Error" }),
    insertInto("SFExpressionComponent", {
      expression_id: "RULE",
      source_field_name: "Q4",
      operator: "gt",
      value: "10",
      parameter_type: "Value",
      expression_type: "Business_Rule",
    }),
    insertInto("SFProcessBusinessRule", ofRule("FORMULA")),
    insertInto("SFBusinessRule", { Id: "FORMULA", rule_type: "Field Update Rule" }),
    insertInto("SFExpressionComponent", {
      expression_id: "FORMULA",
      source_field_name: "Q8",
      formula: "$SUBTRACT($D.CL.Q4,1)",
      expression_type: "Field_Update_Rule",
    }),
  ]) {
    technician.device.run(statement);
  }
  const page = await technician.open("CL_SAFETY", ORDER, { dpwActionType: "CHECKLIST" });
  for (const [question, answer] of Object.entries({ Q2: "Gloves", Q4: 4, Q4_2: 12 })) page.type(question, answer);
  const outcome = await page.save({ additionalInfo: { eventType: "submit" } });
  // Only the repeat breaks the rule: 4 is not above 10, but 12 is, and `{{Q4}}` is filled with the
  // answer that failed. The formula keeps the pairs apart, too: 4 - 1 = 3 for Q8, and 12 - 1 = 11
  // for Q8_2.
  expect(outcome).toMatchObject({ messages: ["Remarks: 12 bar are too many"] });
  expect([page.valueOf("Q8"), page.valueOf("Q8_2")].map(String)).toEqual(["3", "11"]);
  const stored = page.engine.getPageMetaData()!.getRawPageMetaData().page;
  expect(stored.businessRules).toHaveLength(2); // the org rejects a checklist if its page is too long
  await technician.stop();
  await org.stop();
});

it("stores and adds up what a snippet and a formula have changed in a line that stands in two sections", async () => {
  const org = await startOrg();
  const technician = await Technician.start(org);
  const { device } = technician;
  device.run("UPDATE SFProcessComponent SET expression_id = ''"); // the labour has all lines, too
  device.run(`UPDATE SFExpressionComponent SET formula = '$SUMOF($D.WO_LABOUR,"ZAVAZ__Estimated_Line_Total__c")'
    WHERE expression_id = 'FU_TOTAL'`);
  // Reaches the line through the second section, while the test edits it through Parts. The text
  // is put between single quotes in the SQL below, so it may contain none itself.
  const snippet = `
    const [line] = context.detailRecords[1].records;
    line.targetRecordAsKeyValue.find(({ key }) => key === "ZAVAZ__Actual_Quantity2__c").value = 5;
    $RETURN(context);`;
  device.run(`UPDATE ZAVAZ__Code_Snippet__c SET ZAVAZ__Data__c = '${snippet}' WHERE Name = 'Start work'`);
  const page = await technician.open("WO_EDIT", ORDER);
  page.grid("Parts").edit(0, { ZAVAZ__Actual_Quantity2__c: 17 });
  await page.press("Start work");
  await page.save({ confirmed: true });
  const stored = () =>
    device.read(
      `SELECT ZAVAZ__Actual_Quantity2__c AS quantity, line.ZAVAZ__Estimated_Line_Total__c AS price, ZAVAZ__Estimated_Total__c AS total
       FROM ZAVAZ__Service_Order_Line__c AS line JOIN ZAVAZ__Service_Order__c AS work ON work.Id = ZAVAZ__Service_Order__c
       WHERE work.Id = '${ORDER}' LIMIT 1`,
    );
  // The snippet's 5 replaces the 17 typed before it, and the line's price follows: 5 × 12.5 =
  // 62.5.
  expect(stored()).toEqual([{ quantity: 5, price: 62.5, total: 555 }]);

  const added = await page.grid("Parts").add({ ZAVAZ__Actual_Quantity2__c: 2, ZAVAZ__Actual_Price2__c: 10 });
  await page.save({ confirmed: true });
  page.grid("Parts").edit(added, { ZAVAZ__Actual_Quantity2__c: 3 });
  // the line no longer meets this section's condition, so after the sync only the other section has it, with the org's id
  device.run("UPDATE SFProcessComponent SET expression_id = 'EXP_LABOUR' WHERE layout_id LIKE '%_PARTS'");
  // Runs between the edit and the save, so the page still holds the unsaved 3 when the line gets
  // its new id.
  await technician.sync();
  await page.save({ confirmed: true });
  // The new line was saved as 2 × 10 = 20 and then changed to 3 × 10 = 30. The total is 555 + 30 =
  // 585, so the line counts once, with its latest quantity.
  expect(stored()).toEqual([{ quantity: 5, price: 62.5, total: 585 }]);
  await technician.stop();
  await org.stop();
});
