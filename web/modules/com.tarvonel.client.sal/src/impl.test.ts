/*
 * Checks the requests of impl.ts in two ways. The first group sends them through a container
 * device to a started org and waits for the event that each service fires. The other tests stay
 * local: they replace KLOR.ajax, or look at addresses and envelopes without sending them. All of
 * them share one client, whose parameters stay set from one test to the next.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import "#lib/framework";
import type { Event } from "#lib/api";
import { Deferred, KLOR } from "#lib/utils";
import { ContainerDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/container-device";
import { type Org, startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import {
  type CallParameters,
  RestRequest,
  RPRuntimeMode,
  SAL,
  ServiceManagerFactory,
  type ServiceRequest,
  SoapRequest,
  WSSoapRequest,
} from "./impl.ts";

let org: Org;
let device: ContainerDevice;

// The order counts: signing in needs the org, and the device and the "session-id" parameter need
// the technician who has signed in.
beforeAll(async () => {
  org = await startOrg();
  const technician = await signIn(org);
  device = new ContainerDevice(technician);
  device.connect();
  const client = KLOR.getClient();
  client.addApplicationParameter("session-id", technician.token);
  client.addApplicationParameter("klor-api-version", "24.0");
  KLOR.OrgNamespace = "ZAVAZ";
});
// The device goes first, while the org that it talks to is still running.
afterAll(async () => {
  device.stop();
  await org.stop();
});

/** The first event that the service fires. */
function outcomeOf(ask: (service: ServiceRequest) => void, params?: object): Promise<Event> {
  const service = new ServiceManagerFactory().createServiceManager(params).createService();
  // A promise settles once, so later events change nothing. Both types are bound before the
  // request is made, since an event fired during the call would otherwise be missed. If neither
  // comes, the test runs into its timeout.
  return new Promise((heard) => {
    for (const type of ["REQUEST_COMPLETED", "REQUEST_ERROR"]) service.bind(type, heard);
    ask(service);
  });
}

describe("an online service", () => {
  it("answers what the server says", async () => {
    // Within this test the name stands for the answer and hides the function of vitest.
    const describe = await outcomeOf((service) => service.callApiAsync({ url: "sobjects/Account/describe" }));
    expect(describe).toMatchObject({ type: "REQUEST_COMPLETED", data: { name: "Account" } });

    const call: CallParameters = { methodName: "getUserInfo", data: {} };
    const user = await outcomeOf((service) => service.callMethodAsync(call), { endPoint: "MobServiceIntf" });
    expect(user).toMatchObject({ type: "REQUEST_COMPLETED", data: { UserSessionId: expect.any(String) } });
  });

  it("calls web services of the org, with what belongs to them as text", async () => {
    // The angle brackets have to be escaped on the way, or the envelope would be no well-formed
    // XML. The umlaut shows that other letters than those of ASCII get through.
    const data = { stringMap: { key: "key", value1: "a0W000000000007EAA", value: "<Ölpumpe>" } };
    const params = { type: "SOAP", endPoint: "DemoService" };
    const answer = await outcomeOf(
      (service) => service.callMethodAsync({ methodName: "CheckEntitlement", data }),
      params,
    );
    expect(answer).toMatchObject({
      type: "REQUEST_COMPLETED",
      data: expect.stringContaining("CheckEntitlementResponse"),
    });
  });

  it("tells why the server refuses", async () => {
    const refusal = await outcomeOf((service) => service.callApiAsync({ url: "sobjects/Nothing/describe" }));
    const xhr = { status: 404, responseText: expect.stringContaining("NOT_FOUND") };
    expect(refusal).toMatchObject({ type: "REQUEST_ERROR", data: { xhr } });
    // Without a connection there is no HTTP answer at all, which shows as status 0 instead of a
    // code such as the 404 above.
    device.isConnected = false;
    const silence = await outcomeOf((service) => service.callApiAsync({ url: "sobjects/Account/describe" }));
    expect(silence).toMatchObject({ type: "REQUEST_ERROR", data: { xhr: { status: 0 } } });
    // The device is shared by the whole file, so it gets its connection back.
    device.isConnected = true;
  });
});

// Missing data and null both become an empty text. For a GET, an object becomes one encoded
// parameter, in which "&" is %26 and can't begin another one; for a POST it is plain JSON. A text
// is sent unchanged.
it.each<[CallParameters, string]>([
  [{}, ""],
  [{ data: null }, ""],
  [{ data: { name: "A&B" } }, "getParams=%7B%22name%22%3A%22A%26B%22%7D"],
  [{ data: { name: "A&B" }, method: "POST" }, '{"name":"A&B"}'],
  [{ data: "as it is", method: "POST" }, "as it is"],
])("%j is sent as %j", (call, data) => {
  // The promise stays pending, so neither the success nor the failure handler runs and nothing is
  // sent.
  const ajax = vi.spyOn(KLOR, "ajax").mockReturnValueOnce(new Deferred().promise() as never);
  new RestRequest().callAsync(call);
  // Looks at the last call only, because the spy also remembers those of the rows before.
  expect(ajax).toHaveBeenLastCalledWith(expect.objectContaining({ data }));
});

it("the configuration tells what an org publishes of its SOAP services", () => {
  const client = KLOR.getClient();
  client.addApplicationParameter("soap-api", { address: "/services/Soap/x/{{version}}.0", namespace: "urn:api" });
  client.addApplicationParameter("soap-class", { namespace: "urn:class:{{class}}" });
  const mode = new RPRuntimeMode();
  expect(mode.getSoapUrl("", "28")).toBe("/services/Soap/x/28.0");
  expect(mode.getApexSoapUrl("Visits")).toBe("/services/Soap/class/Visits/");
  // The version may come with or without its "v"; the address has exactly one.
  for (const version of ["v24.0", "24.0"]) expect(mode.getUrl("query", version)).toBe("/services/data/v24.0/query");

  const calls = [new SoapRequest({ sessionId: "s" }), new WSSoapRequest({ sessionId: "s", endPoint: "Visits" })];
  // Builds the envelopes directly, without a request.
  const envelopes = calls.map((call) => call._getData({ day: 1 }, { methodName: "plan" }));
  // The namespaces are in the order of `calls`: the general one first, then the one in which
  // {{class}} has become the end point "Visits".
  for (const [index, namespace] of ["urn:api", "urn:class:Visits"].entries()) {
    expect(envelopes[index]).toContain(`<SessionHeader xmlns="${namespace}"><sessionId>s</sessionId></SessionHeader>`);
    expect(envelopes[index]).toContain(`<plan xmlns="${namespace}">`);
  }
});

it("the configuration has to choose a way to the server, once", () => {
  // Both lines make the same call with nothing changed in between, so their order is what is
  // tested: the first has to fail, the second has to pass.
  expect(SAL.init).toThrow("Please specify a runtime mode!");
  expect(SAL.init).not.toThrow();
});
