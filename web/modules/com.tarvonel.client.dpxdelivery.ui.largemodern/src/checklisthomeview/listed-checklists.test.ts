/*
 * Checks that each open checklist of a process gets a row of its own, while a completed one shows
 * only when none is open.
 */
import { expect, it } from "vitest";
import { kindsAmong, type ListedChecklist } from "./listed-checklists.ts";

it("lists each checklist that two technicians have begun side by side", () => {
  const checklist = (targetId: string, status: string) =>
    ({ sfProcessId: "safety", targetId, status }) as ListedChecklist;
  const [mine, theirs, done] = [
    checklist("mine", "In Process"),
    checklist("theirs", "In Process"),
    checklist("done", "Completed"),
  ];
  const listed = (checklists: ListedChecklist[]) => kindsAmong(checklists).map(({ latest }) => latest.targetId);
  expect(listed([mine, theirs, done])).toEqual(["mine", "theirs"]);
  // With nothing open, the completed ones give a single row.
  expect(listed([done, done])).toEqual(["done"]);
});
