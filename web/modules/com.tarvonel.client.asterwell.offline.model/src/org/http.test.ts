/*
 * Runs `Http` against a test org and a simulated device, to pin down when a failed request is
 * repeated, when the technician is asked, and how the answer reaches waiting requests. Mishaps set
 * on the org, a lost connection or a mocked `Facade` make requests fail, while `device.questions`
 * records the dialogs. The pause and the count of cancellations are static in `Http`, so they
 * outlive each `new Http()` and join requests of different instances.
 */
import { afterAll, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { ExplorerDevice } from "#modules/com.tarvonel.client.asterwell.sync/src/testing/explorer-device";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { type Org, startOrg } from "#org/org";
import type { Mishap } from "#org/switches/mishaps";
import { explorer } from "../explorer.ts";
import { Http, RequestCanceled } from "./http.ts";

/**
 * Finds exactly one account, so a single record shows that the org's real answer has arrived.
 */
const QUERY = "SELECT Name FROM Account WHERE Name LIKE '%Dairy%'";

let org: Org;
let device: ExplorerDevice;

beforeEach(async () => {
  // One org serves all tests, so its mishaps must be cleared each time. The device is new for each
  // test, and its list of questions starts empty.
  org ??= await startOrg();
  org.switches.mishaps = [];
  device?.stop();
  device = await ExplorerDevice.start(org);
});

afterAll(async () => {
  device.stop();
  await org.stop();
});

// An answered failure is sent up to 3 times before a question, an unheard one 2 times. After a
// question the count restarts at 1, not 0. So with "busy" 5 times, the third failure asks, the
// fourth is repeated silently, the fifth asks again, and the sixth request succeeds.
it.each<[Mishap["kind"], times: number, questions: string[]]>([
  ["busy", 2, []],
  ["busy", 3, ["Server Error"]],
  ["busy", 5, ["Server Error", "Server Error"]],
  ["service fails", 3, ["Server Error"]],
  ["cut", 1, []],
  ["cut", 2, ["Connection Warning"]],
  ["foreign network", 2, ["Connection Warning"]],
  ["nothing to say", 2, ["Connection Warning"]],
])("asks the technician before it goes on when an org is %s %i times", async (kind, times, questions) => {
  device.choice = "onRetry";
  org.switches.mishaps = [{ kind, on: "/query", times }];
  const { records } = await new Http().query<{ Name: string }>(QUERY);
  expect([records.map(({ Name }) => Name), device.questions]).toEqual([["Northfield Dairy"], questions]);
});

// The first request to ask sets the pause. The others find it set, show no dialog, and fail with
// it when it is rejected.
it("ends all requests with one question when the technician gives up, and answers the next ones", async () => {
  device.isConnected = false;
  const heard: string[] = [];
  Http.onConnectionCanceled(() => heard.push("canceled"));
  const requests = [1, 2, 3].map(() => new Http().query(QUERY));
  const outcomes = await Promise.allSettled(requests);
  expect(outcomes.map((outcome) => (outcome as PromiseRejectedResult).reason)).toEqual([
    expect.any(RequestCanceled),
    expect.any(RequestCanceled),
    expect.any(RequestCanceled),
  ]);
  expect([device.questions, heard]).toEqual([["Connection Error"], ["canceled"]]);
  device.isConnected = true;
  // A request compares the count of cancellations with the one at its own start, so earlier
  // cancellations don't end it.
  expect((await new Http().query(QUERY)).records).toHaveLength(1);
});

it("asks nobody about a request that is canceled while the device looks for a connection", async () => {
  device.isConnected = false;
  // Taken before the spy is in place. Inside the mock, `Facade.createConnectivityRequest` would
  // call the mock itself.
  const { createConnectivityRequest } = Facade;
  const looking = vi.spyOn(Facade, "createConnectivityRequest").mockImplementation(() => {
    // No pause is set at this point, so only the raised count tells the request to stop once the
    // check for a connection returns.
    Http.cancel();
    return createConnectivityRequest();
  });
  onTestFinished(() => looking.mockRestore());
  await expect(new Http().query(QUERY)).rejects.toThrow(RequestCanceled);
  expect(device.questions).toEqual([]);
});

it("stops nothing by the answer to a question that somebody else has decided", async () => {
  org.switches.mishaps = [{ kind: "cut", on: "/query", times: 3 }];
  const ask = explorer().showConnectionWarningDialog;
  explorer().showConnectionWarningDialog = (choice) => {
    ask(choice); // the technician is about to cancel
    // Ends the pause before the technician's answer arrives. That answer belongs to a pause that
    // is no longer current, so it is ignored. Of the three cuts, the second and the third lead to
    // a question, and the fourth request succeeds.
    Http.resume();
  };
  expect((await new Http().query(QUERY)).records).toHaveLength(1);
  expect(device.questions).toEqual(["Connection Warning", "Connection Warning"]);
});

// A refusal is thrown before the connection is checked or anybody is asked, and `findAllowed`
// turns it into an empty list.
it("asks nobody about a query that the org may refuse", async () => {
  expect(await new Http().findAllowed("SELECT Unknown FROM Account")).toEqual([]);
  expect(device.questions).toEqual([]);
});

it("asks the technician, in the org's words, when the org's own code fails, whatever the status", async () => {
  const asking = vi.spyOn(explorer(), "showRequestErrorDialog");
  const method = "/services/apexrest/ZAVAZ/klor/rest/GearlensServiceIntf/renamed/9.0/";
  // An `APEX_ERROR` counts as "broken off", which is less lasting than "refused". So `throws`
  // doesn't apply, and the technician decides after the third attempt.
  await expect(new Http().post(method, {}, { throws: "refused" })).rejects.toThrow(RequestCanceled);
  const errorMessage = "APEX_ERROR: The service has no method renamed";
  expect(asking).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ errorMessage }));
});

it.each([
  { kind: "maintenance", question: "showRequestErrorDialog", says: "under maintenance" },
  { kind: "foreign network", question: "showConnectionWarningDialog", says: "may want you to log in" },
] as const)("says so when there is a $kind in place of the org", async ({ kind, question, says }) => {
  const asking = vi.spyOn(explorer(), question);
  org.switches.mishaps = [{ kind }];
  // Neither failure is as lasting as a refusal, so `findAllowed` doesn't answer with an empty list
  // here. It passes the cancellation on.
  await expect(new Http().findAllowed(QUERY)).rejects.toThrow(RequestCanceled);
  const errorMessage = expect.stringContaining(says);
  expect(asking).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ errorMessage }));
});

/** Puts something else into the org's answers. Returns the mock, which counts the requests. */
function changeAnswers(change: { data?: unknown; headers: Record<string, string> }) {
  const { createHTTPRequest } = Facade;
  const sending = vi.spyOn(Facade, "createHTTPRequest").mockImplementation(() => {
    const request = createHTTPRequest();
    // Bound first, because the next line replaces `execute` on the same object.
    const execute = request.execute.bind(request);
    // `change` replaces whole members of the reply: `headers` loses all of the org's own headers,
    // while `data` stays the org's unless it is given.
    request.execute = ((call: never) => execute(call).then((reply: object) => ({ ...reply, ...change }))) as never;
    return request;
  });
  onTestFinished(() => sending.mockRestore());
  return sending;
}

// The unreadable date gives NaN, which leaves `firstSentAt` undefined and doesn't make the request
// fail.
it("accepts an answer with a date that nobody can read", async () => {
  changeAnswers({ headers: { Date: "today" } });
  const http = new Http();
  expect([(await http.query(QUERY)).records.length, http.firstSentAt]).toEqual([1, undefined]);
});

it("sends a request only once to an office's own service that answers with a text", async () => {
  // The JSON content type is what makes a mere text acceptable outside of queries. Without it, the
  // text would count as a foreign network's page, and the order would be sent again.
  const sending = changeAnswers({ data: "Ordered", headers: { "Content-Type": "application/json;charset=UTF-8" } });
  const { data } = await new Http().doPost({ url: "/services/apexrest/ZAVAZ/klor/MobServiceIntf/getUserInfo" });
  expect([data, sending.mock.calls.length, device.questions]).toEqual(["Ordered", 1, []]);
});
