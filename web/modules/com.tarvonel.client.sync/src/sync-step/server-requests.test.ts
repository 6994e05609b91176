/*
 * Runs requests from a real step against a test org whose switches cause one mishap at a time, and
 * checks how often a request goes out, when it is given up and what the run hears of it. The org
 * serves all tests, while the device, the run's state and the recorded messages are new for each.
 * Steps write to that state and those lists through the handlers that createStep passes in, so a
 * test first sets a mishap or a setting, then asks, then reads the lists.
 */
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { pauses } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/patience";
import { type Org, startOrg } from "#org/org";
import type { Mishap } from "#org/switches/mishaps";
import type { RequestState, RunState, ServerRequest, StepParent } from "../api.ts";
import { SyncDevice } from "../testing/sync-device.ts";
import { judgeReply } from "./reply.ts";
import { askServer } from "./server-requests.ts";
import { SyncStep } from "./sync-step.ts";

/**
 * Names no protocol, so askServer sends it as APEXREST, which needs no question about the session
 * first.
 */
const ASK: ServerRequest = { methodName: "DataSyncRequest", data: { eventType: "SYNC", eventName: "MASTER_SYNC_LOG" } };

let org: Org;
let device: SyncDevice;
/**
 * Outlives the single step, as a run's state does: FAILED and SIGNED_IN are read from here.
 */
let state: RunState;
let ended: RequestState[];
let infos: string[];
let errors: string[];

beforeAll(async () => {
  org = await startOrg();
});
afterAll(() => org.stop());

beforeEach(async () => {
  device = await SyncDevice.start(org);
  [state, ended, infos, errors] = [{}, [], [], []];
});
afterEach(() => {
  // The org is shared, so a mishap without a number of times would otherwise go on into the next
  // test.
  org.switches.mishaps = [];
  device.stop();
});

/** Creates a step outside any run, which reports to this test. */
function createStep(): SyncStep {
  const handlers = {
    onInfo: (message: string) => void infos.push(message),
    onError: (message: string) => void errors.push(message),
    onRequestCompleted: (request: RequestState) => void ended.push(request),
    onConnectionWarning: () => void infos.push("poor connection"),
  };
  // Has just these two methods; the cast hides that a step calling anything else on its parent
  // would fail here.
  const runner = {
    getState: (key?: keyof RunState) => (key ? state[key] : state),
    setState: (key: keyof RunState, value: unknown) => void Object.assign(state, { [key]: value }),
  } as StepParent;
  return new SyncStep({ requestId: "Sync_1_1", ...handlers }, "Asks", runner);
}

/**
 * Counts the line that sendOnce writes before each attempt, so retries count too. A SOAP call's
 * question about the session would add its own.
 */
const attempts = () => infos.filter((info) => info.startsWith("(HTTP)")).length;

describe("a request to the server", () => {
  // With two pauses, a request that stays refused goes out three times: maintenance fails, pauses,
  // fails, pauses, fails and is given up without a third pause. Refusals that no pause mends are
  // retried at once, and an expected one isn't retried at all.
  const cases: [
    string,
    Mishap,
    Partial<ServerRequest>,
    { sent: number; pauses?: number; answered: boolean; failed: boolean },
  ][] = [
    ["twice busy", { kind: "busy", times: 2 }, {}, { sent: 3, pauses: 2, answered: true, failed: false }],
    ["made during maintenance", { kind: "maintenance" }, {}, { sent: 3, pauses: 2, answered: false, failed: true }],
    [
      "one of too many",
      { kind: "too many at once", times: 1 },
      {},
      { sent: 2, pauses: 1, answered: true, failed: false },
    ],
    [
      "about a record in use",
      { kind: "record in use", times: 1 },
      {},
      { sent: 2, pauses: 1, answered: true, failed: false },
    ],
    ["one too many for today", { kind: "too many requests" }, {}, { sent: 3, answered: false, failed: true }],
    ["refused", { kind: "trigger fails" }, {}, { sent: 3, answered: false, failed: true }],
    [
      "refused, which does no harm",
      { kind: "forbidden" },
      { canFail: true },
      { sent: 1, answered: false, failed: false },
    ],
    ["answered by a hotel", { kind: "foreign network", times: 1 }, {}, { sent: 2, answered: true, failed: false }],
    [
      "a report, answered by a hotel's gateway",
      { kind: "foreign gateway" },
      { mayBeSilent: true },
      { sent: 3, answered: false, failed: true },
    ],
    [
      "about the technician, and answered by a hotel's gateway",
      { kind: "foreign gateway" },
      { methodName: "getUserInfo" },
      { sent: 3, answered: false, failed: true },
    ],
    [
      "a report, heard without a word",
      { kind: "nothing to say" },
      { mayBeSilent: true },
      { sent: 1, answered: true, failed: false },
    ],
    ["cut off once", { kind: "cut", times: 1 }, {}, { sent: 2, answered: true, failed: false }],
  ];
  // Cases that leave out the pauses expect none, so a needless wait fails them.
  it.each(cases)("that is %s", async (_, mishap, more, { sent, pauses: times = 0, answered, failed }) => {
    org.switches.mishaps = [mishap];
    const pausing = vi.spyOn(pauses, "letPass");
    const reply = await askServer(createStep(), { ...ASK, ...more });
    expect({
      sent: attempts(),
      pauses: pausing.mock.calls.length,
      answered: Boolean(reply),
      failed: Boolean(state.FAILED),
    }).toEqual({ sent, pauses: times, answered, failed });
    pausing.mockRestore();
    // However many attempts it takes, a request completes once. A refusal that does no harm still
    // counts as an error here, although the run goes on.
    expect(ended).toEqual([expect.objectContaining({ error: !answered })]);
  });

  it("has an answer also if that only holds a message", () => {
    const data = { success: null, message: "Nothing for you", valueMap: null };
    expect(judgeReply(ASK, { data }, "Asks")).toEqual(data);
  });

  it("warns of a poor connection, and goes on", async () => {
    // Losses one and two are just retried, the third brings a warning and sets the count back to
    // one. The fourth is retried, the fifth warns again, and the sixth attempt succeeds: two
    // warnings.
    org.switches.mishaps = [{ kind: "cut", times: 5 }];
    expect(await askServer(createStep(), ASK)).toBeTruthy();
    expect(infos.filter((info) => info === "poor connection")).toHaveLength(2);
  });

  it("waits for the connection, also when it may fail", async () => {
    // canFail covers refusals that were heard. A request that never reached the server is kept
    // until there is a connection.
    device.isConnected = false;
    const reply = askServer(createStep(), { ...ASK, canFail: true });
    await wait(50);
    expect(ended).toEqual([]);
    device.isConnected = true;
    expect(await reply).toBeTruthy();
  });

  it("says nothing to a step that was stopped, nor holds it up", async () => {
    const step = createStep();
    let isAnswered = false;
    askServer(step, ASK).done(() => {
      isAnswered = true;
    });
    step.stop();
    // Completion is reported even for a stopped step, just before the answer would be given, so
    // only now does a missing answer prove anything.
    await expect.poll(() => ended).toHaveLength(1);
    expect(isAnswered).toBe(false);
  });

  it("asks for the session once per run, and again if it has ended", async () => {
    const layouts: ServerRequest = {
      protocol: "SOAP",
      methodName: "describeLayout",
      soapData: { sObjectType: "Account" },
    };
    const asked = vi.spyOn(device.technician, "post");
    const step = createStep();
    for (let times = 0; times < 2; times++) expect(await askServer(step, layouts)).toBeTruthy();
    const questions = () => asked.mock.calls.filter(([path]) => path.endsWith("getUserInfo")).length;
    expect(questions()).toBe(1);
    // The failed SOAP call clears SIGNED_IN, so its retry asks for the session a second time.
    org.switches.mishaps = [{ kind: "expired", on: "describeLayout", times: 1 }];
    expect(await askServer(step, layouts)).toBeTruthy();
    expect(questions()).toBe(2);
  });

  it.each([
    ["whose setting is missing", undefined, "Account", '"soap-api"'],
    ["with another address", { address: "/services/Soap/u/28.0" }, "Account", '"soap-api"'],
    ["about an object that the org doesn't have", {}, "Nothing", "Nothing"],
  ])("says what is wrong with a SOAP call %s", async (_, setting, sObjectType, expected) => {
    const usual = KLOR.getClient().getApplicationParameter<object>("soap-api");
    // An undefined setting removes the parameter, while an empty one leaves the usual values as
    // they are.
    KLOR.getClient().addApplicationParameter("soap-api", setting && { ...usual, ...setting });
    const layouts = { protocol: "SOAP", methodName: "describeLayout", soapData: { sObjectType } } as const;
    expect(await askServer(createStep(), layouts)).toBeNull();
    // The question about the session completes first as a request of its own, so the SOAP call is
    // the last entry.
    expect(ended.at(-1)!.errorData![0]!.errorMsg).toContain(expected);
  });

  it("keeps the technician's session out of what it reports", async () => {
    state.USER_INFO = { UserSessionId: "00D!secret" };
    await askServer(createStep(), {
      protocol: "SOAP",
      methodName: "describeLayout",
      soapData: { sObjectType: "Nothing" },
      canFail: true,
    });
    const reported = [...infos, ...errors].join();
    // Without this check, the next one would also pass if nothing had been reported.
    expect(reported).toContain("describeLayout");
    expect(reported).not.toContain("secret");
  });
});
