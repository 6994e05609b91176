/*
 * Checks which requests mishaps strike and what is left of the work afterwards. The tests share
 * one org and one visitor, so each mishap has to be used up before the next test starts.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { fullId } from "#org/crm/ids";
import { type Org, startOrg } from "#org/org";
import { takeDevice } from "#org/testing/device";
import { signIn, type Visitor } from "#org/testing/visitor";

const EVENTS = [1, 2, 3, 4, 5, 6].map((number) => fullId(`00U#${number}`));
const TASKS = "/services/data/v35.0/query?q=SELECT+Id+FROM+Task";

let org: Org;
let technician: Visitor;

beforeAll(async () => {
  org = await startOrg();
  technician = await signIn(org);
});
afterAll(() => org.stop());

it("happens to the requests it is meant for, as often as it is told", async () => {
  org.switches.mishaps.push({ kind: "busy", on: "FROM Task", times: 2 });
  const statuses = [];
  // The query for accounts doesn't contain "FROM Task", so it passes and uses up nothing. The two
  // failures fall on the first and third requests, and the fourth finds the mishap gone.
  for (const path of [TASKS, TASKS.replace("Task", "Account"), TASKS, TASKS]) {
    statuses.push((await technician.get(path)).status);
  }
  expect(statuses).toEqual([503, 200, 503, 200]);
});

it("cuts the connection before or after the work is done", async () => {
  const count = async () => (await technician.get(TASKS)).body["totalSize"] as number;
  const create = () => technician.post("/services/data/v35.0/sobjects/Task", { Subject: "Call back" });
  const before = await count();
  org.switches.mishaps.push({ kind: "cut", times: 1 });
  await expect(create()).rejects.toThrow();
  expect(await count()).toBe(before);
  // This one strikes when the answer is sent, so the task exists although the client sees an
  // error.
  org.switches.mishaps.push({ kind: "answer lost", times: 1 });
  await expect(create()).rejects.toThrow();
  expect(await count()).toBe(before + 1);
});

it("answers its own services only as far as its memory goes", async () => {
  const device = await takeDevice(org);
  // Six events exceed this limit and one stays below it. Nothing resets it, so a test added below
  // would run with it too.
  org.switches.memory = 3000;
  await expect(device.fetch("Event", EVENTS)).rejects.toThrow("APEX_ERROR");
  expect(await device.fetch("Event", EVENTS.slice(0, 1))).toHaveLength(1);
});
