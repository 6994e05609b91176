/*
 * Checks the wording of conflicts from end to end: the device saves a record, the office changes
 * the same one, and a sync then finds the conflict that the listing has to describe. Both changes
 * must come before the sync, or there is nothing to dispute. Each test gets a fresh org, device
 * and office through the shared variables.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type Org, startOrg } from "#org/org";
import { Office } from "../testing/office.ts";
import "../upload.ts";
import { LINE, ORDER, WorkingDevice } from "../upload/testing/working-device.ts";
import { getDetailedSyncConflicts } from "./conflicts.ts";

const KNOWN = "a0W000000000001EAA";
const CHECKLIST = "ZAVAZ__Checklist__c";

let org: Org;
let device: WorkingDevice;
let office: Office;

beforeEach(async () => {
  org = await startOrg();
  device = await WorkingDevice.startAtNewOrg(org, "tablet", [CHECKLIST]);
  device.set("IPAD018_SET016", "true"); // otherwise the office would object to the whole record
  office = await Office.open(org);
});
afterEach(async () => {
  device.stop();
  await org.stop();
});

it("says in the technician's words what a conflict is about, and what else goes with the office's version", async () => {
  const [city, time, contact] = ["ZAVAZ__City__c", "ZAVAZ__Scheduled_Date_Time__c", "ZAVAZ__Contact__c"];
  // City, time and contact are changed on both sides and so become differences. The note and the
  // customer's state are changed only here and end up among the others.
  const mine = { [city]: "Moss", [time]: "2027-01-05 08:00:00", [contact]: "", ZAVAZ__Customer_Down__c: "true" };
  await device.save(ORDER, { Id: KNOWN, ...mine, ZAVAZ__Visit_Note__c: "Ring twice" });
  const theirs = { [city]: "", [time]: "2027-01-06T09:30:00.000Z", [contact]: "003000000000002AAA" };
  await office.change(ORDER, { Id: KNOWN, ...theirs, ZAVAZ__Street__c: "Quay 1" });
  await device.sync();
  const [conflict] = await getDetailedSyncConflicts();
  // Further properties are ignored, but the arrays must match in length and order. The street,
  // which only the office changed, may therefore appear in neither list.
  expect(conflict).toMatchObject({
    reason: "Somebody has changed this record",
    differences: [
      { label: "Contact", mine: "", theirs: "Ben Carlsen" },
      { label: "Scheduled Date Time", mine: "2027-01-05 08:00", theirs: "2027-01-06 09:30" },
      { label: "City", mine: "Moss", theirs: "" },
    ],
    others: ["Visit Note", "Customer Down"],
  });
});

it("names the question of a checklist, and the part and the order of a line", async () => {
  // No response type is given, so the answers are shown as they were entered.
  device.device.run("INSERT INTO SFQuestionBank (Id, QuestionID, Question) VALUES ('1', 'Q7', 'Oil level?')");
  const answers = (given: object) => ({ Id: "a5C000000000001EAA", ZAVAZ__ChecklistJSON__c: JSON.stringify(given) });
  // Written straight into the database, so that the checklist is there without answers before the
  // technician's save.
  device.device.run(insertInto<string>(CHECKLIST, { ...answers({}), CreatedDate: "2026-01-05 08:00:00" }));
  // Only "Q7_2" is answered on both sides. "Q7" is the device's alone, yet both get the label of
  // the one question.
  await device.save(CHECKLIST, answers({ Q7: "Good", Q7_2: "Low" }));
  await office.change(CHECKLIST, answers({ Q7_2: "High" }));
  await device.save(LINE, { Id: "a0L000000000002EAA", ZAVAZ__Work_Description__c: "Bring oil" });
  await office.change(LINE, { Id: "a0L000000000002EAA", ZAVAZ__Work_Description__c: "Bring wax" });
  await device.sync();
  expect(await getDetailedSyncConflicts()).toMatchObject([
    {
      reason: "Somebody has changed this record (Seal Kit SK-1, WO-00001)",
      differences: [{ label: "Work Description", mine: "Bring oil", theirs: "Bring wax" }],
    },
    { differences: [{ label: "Oil level?", mine: "Low", theirs: "High" }], others: ["Oil level?"] },
  ]);
});
