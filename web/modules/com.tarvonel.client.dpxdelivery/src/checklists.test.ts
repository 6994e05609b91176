/*
 * Follows checklists from the open page through the device to the org and back, and compares the
 * answers, which are stored as JSON. One test resumes and completes a draft, one deletes an order
 * before its checklist has gone up, and one lets two people answer the same checklist. They share
 * one technician, device and org, so a changed setting, such as a refused object or a replaced
 * function, has to be put back within the test.
 */
import { expect, it } from "vitest";
import type { SaveState } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { Data, SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { CONFIRMED, logged, org, save, technician, WORK_ORDER } from "./testing/org-and-technician.ts";

it("keeps a checklist half answered through a failed save and a sync, and completes it once", async () => {
  // Values that are easily lost or altered on the way: a zero, several choices in one string, a
  // date with and without a time, and a text with quotes, markup, a backslash and an emoji.
  const answers = {
    Q1: { key: "Yes", value: "Yes" },
    Q2: "Gloves",
    Q3: "Hose set;Oil",
    Q4: 0,
    Q5: "2026-12-24",
    Q6: "2026-12-24 08:15:00",
    Q7: `It's "hot" <b>\\ 😀`,
  };
  const visited = "a0W000000000002EAA";
  // Without a target id this begins a new checklist; with one it opens the checklist that is
  // already stored.
  const open = (targetId?: string) =>
    technician.open("CL_SAFETY", visited, { dpwActionType: "CHECKLIST", targetId, sfProcessId: "a2P000000000008EAA" });
  // Syncs first, so what it returns has really reached the org.
  const stored = async () => {
    expect(await technician.sync()).toBe(true);
    const fields = "Id, ZAVAZ__Status__c, ZAVAZ__Completed_By__c, ZAVAZ__ChecklistJSON__c";
    const [checklist] = await technician.askOrg(
      `SELECT ${fields} FROM ZAVAZ__Checklist__c WHERE ZAVAZ__What_Id__c = '${visited}'`,
    );
    // What remains after taking out the id and the answers is the status and the person who
    // completed it, in the order of the query.
    const { Id, ZAVAZ__ChecklistJSON__c, ...state } = checklist!;
    return { id: Id as string, state: Object.values(state), answers: JSON.parse(ZAVAZ__ChecklistJSON__c as string) };
  };

  const begun = await open();
  for (const [question, answer] of Object.entries(answers)) begun.type(question, answer);
  // Makes the submit fail. The page stays open, and the save after it must still find all the
  // answers.
  technician.device.refused = "ZAVAZ__Checklist__c";
  expect(await begun.save({ additionalInfo: { eventType: "submit" } })).toMatchObject({ error: /busy/ });
  technician.device.refused = undefined;
  const { error } = (await begun.save({
    additionalInfo: { eventType: "saveNoValidation", toModelOnly: true },
  })) as SaveState;
  expect(error).toBeUndefined();
  // Starts listening before the data is processed, so the event can't be missed.
  const isShown = begun.hears("DATA_LOADED");
  void begun.engine.processPageData();
  await isShown;
  // The several choices of Q3 must come back as one whole key after the page has loaded its data
  // again.
  expect(begun.valueOf("Q3")).toMatchObject({ key: answers.Q3 });
  begun.cancel();
  const draft = await stored();
  // A draft has a status, but nobody has completed it yet.
  expect(draft.state).toEqual(["In Process", null]);

  const resumed = await open(draft.id);
  expect(resumed.valueOf("Q3")).toMatchObject({ key: answers.Q3 });
  resumed.type("Q8", "Done");
  await resumed.save({ additionalInfo: { eventType: "submit" } });
  resumed.cancel();
  const { state, answers: final } = await stored();
  expect(state).toEqual(["Completed", "005000000000001AAA"]);
  // The answers of the draft are unchanged, and Q8 is the one addition.
  expect(final).toEqual({ ...draft.answers, Q8: "Done" });
});

it("takes a checklist along with a new order that is deleted before it has gone up", async () => {
  const page = await technician.open("WO_CREATE");
  page.type("ZAVAZ__Company__c", "001000000000001AAA");
  const Id = (await save(page)).data!.Id!;
  page.cancel();
  const more = { dpwActionType: "CHECKLIST", sfProcessId: "a2P000000000009EAA" };
  // The checklist hangs on an order that so far exists only on the device.
  const checklist = await technician.open("CL_VAN", Id, more);
  await checklist.save({ additionalInfo: { eventType: "saveNoValidation" } });
  checklist.cancel();
  await SyncData.writeSyncRecords({ deleteRecords: [await Data.deleteRecord({ Id })] });
  expect(await technician.sync()).toBe(true);
  // If the checklist had gone up without its order, it would turn up here with nothing in the
  // field that links them.
  expect(await technician.askOrg("SELECT Id FROM ZAVAZ__Checklist__c WHERE ZAVAZ__What_Id__c = null")).toEqual([]);
});

it("takes in what a colleague answers in the same checklist, and asks only about the same question", async () => {
  const Id = "a5C000000000001EAA";
  const field = "ZAVAZ__ChecklistJSON__c";
  const query = `SELECT ${field} FROM ZAVAZ__Checklist__c WHERE Id = '${Id}'`;
  // Reads the org's copy; the function below reads the device's. After a sync both must hold the
  // same answers.
  const atOrg = async () => JSON.parse((await technician.askOrg(query))[0]![field] as string);
  const here = () => JSON.parse(technician.device.read<Record<string, string>>(query)[0]![field]!);
  const colleague = await Office.open(org);
  // Puts the new answers on top of what the org has at that moment, so the colleague never
  // overwrites another question.
  const answerElsewhere = async (answers: object) =>
    colleague.change("ZAVAZ__Checklist__c", { Id, [field]: JSON.stringify({ ...(await atOrg()), ...answers }) });
  const additionalInfo = { dpwActionType: "CHECKLIST", targetId: Id, sfProcessId: "a2P000000000008EAA" };
  const page = await technician.open("CL_SAFETY", WORK_ORDER, additionalInfo);
  // Saves each answer at once but leaves the page open, so the page can fall behind what a sync
  // brings in.
  const answer = (question: string, value: unknown) => {
    page.type(question, value);
    return page.save({ additionalInfo: { eventType: "saveNoValidation", toModelOnly: true } });
  };

  await answerElsewhere({ Q7: "Colleague's remark" });
  expect(await technician.sync()).toBe(true); // while the page is open
  // The page was opened before the remark in Q7 arrived. Saving Q4 from it must not wipe that
  // remark out.
  await answer("Q4", 4.2);
  await answerElsewhere({ Q2: "Helmet" }); // before the save has gone up
  expect(await technician.sync()).toBe(true);
  // Q2 and Q7 come from the colleague and Q4 from the technician, while Q3 was in the checklist
  // from the start.
  const together = { Q2: "Helmet", Q3: "Hose set;Filter", Q4: 4.2, Q7: "Colleague's remark" };
  expect([await atOrg(), here()]).toMatchObject([together, together]);

  await answer("Q4", 4.3);
  const line = technician.device.technician;
  const { post } = line;
  // Steps in between the device and the org for a single upload, to place the colleague's change
  // at the worst moment: after the request was made, but before it is sent on.
  line.post = async <Body>(...request: Parameters<typeof post>) => {
    if (JSON.stringify(request).includes("PUT_UPDATE")) {
      // Put back first, so that this happens once and later uploads go straight through.
      line.post = post;
      await answerElsewhere({ Q7: "Longer remark" }); // while the save is on its way
    }
    return post<Body>(...request);
  };
  // The first sync runs into the change made in its midst, so its result isn't checked. The second
  // one has to succeed.
  await technician.sync();
  expect(await technician.sync()).toBe(true);
  Object.assign(together, { Q4: 4.3, Q7: "Longer remark" });
  expect([await atOrg(), here()]).toMatchObject([together, together]);

  // Both now answer Q8 differently, which can't be merged, while Q5 is answered by the colleague
  // alone.
  await answer("Q8", "Mine");
  page.cancel();
  await answerElsewhere({ Q5: "2026-12-24", Q8: "Theirs" });
  await technician.sync();
  // One question in dispute gives one conflict for the checklist.
  expect(technician.device.read("SELECT Id FROM ClientSyncConflict")).toEqual([{ Id }]);
  await answerElsewhere({ Q5: "2026-12-25" }); // until the technician has decided
  await technician.sync();
  await answerElsewhere({ Q5: "2026-12-26" });
  // Stands for the technician's choice to keep their own answer.
  technician.device.run("UPDATE ClientSyncConflict SET override_flag = 'CLIENT_OVERRIDE'");
  expect(await technician.sync()).toBe(true);
  // The choice settles Q8 only: "Mine" replaces "Theirs", but Q5 has the colleague's last date,
  // although it was changed twice while the conflict was open.
  expect(await atOrg()).toMatchObject({ ...together, Q5: "2026-12-26", Q8: "Mine" });

  const last = await technician.open("CL_SAFETY", WORK_ORDER, additionalInfo);
  await last.save({ ...CONFIRMED, additionalInfo: { eventType: "submit" } });
  last.cancel();
  const completed = { ZAVAZ__Status__c: "Completed", ZAVAZ__Completed_By__c: "005000000000003AAA" };
  // Now both have completed the checklist before the technician's next sync. Although the person
  // differs, this must neither leave a conflict nor log anything.
  await colleague.change("ZAVAZ__Checklist__c", { Id, ...completed, ZAVAZ__Completed_On__c: "2026-12-26T08:00:00Z" });
  expect(await technician.sync()).toBe(true);
  expect([logged(), technician.device.read("SELECT Id FROM ClientSyncConflict")]).toEqual([[], []]);
});
