/*
 * Posts SOAP envelopes to a running org and checks the status and the text of its answers, without
 * parsing the XML. All tests share one org and one technician, so records that a test changes and
 * calls that it makes stay visible to the tests after it.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { signIn, type Visitor } from "#org/testing/visitor";

const ORDER = "a0W000000000007EAA";
const NAMESPACES: Record<string, string> = {
  "api/28": "urn:demo.example:api",
  "api/31": "urn:demo.example:api",
  "class/DemoService": "urn:demo.example:class:DemoService",
};

let org: Org;
let technician: Visitor;
beforeAll(async () => {
  org = await startOrg();
  technician = await signIn(org);
});
afterAll(() => org.stop());

/**
 * The default for `session` is read at each call, after `beforeAll` has signed the technician in.
 */
async function call(path: string, method: string, content: string, session = technician.token) {
  const namespace = NAMESPACES[path] ?? "";
  const answer = await fetch(`${org.address}/services/Soap/${path}/`, {
    method: "POST",
    headers: { SOAPAction: method, "Content-Type": "text/xml" },
    body: `<e:Envelope xmlns:e="x"><e:Header><sessionId>${session}</sessionId></e:Header><e:Body><${method} xmlns="${namespace}">${content}</${method}></e:Body></e:Envelope>`,
  });
  return { status: answer.status, text: await answer.text() };
}

it("tells what can be chosen in a record type", async () => {
  const { text } = await call(
    "api/31",
    "describeLayout",
    "<sObjectType>ZAVAZ__Service_Order__c</sObjectType><recordTypeIds>012000000000002AAA</recordTypeIds>",
  );
  expect(text).toContain("<name>New installation</name>");
  expect(text).not.toContain("<name>Service</name>");
  expect(text).toMatch(
    /<picklistName>ZAVAZ__Priority__c<\/picklistName>(<picklistValues>.*?<\/picklistValues>){2}<\/p/,
  );
  // Blanks between elements would change the meaning for clients, so `toXml` must write none.
  expect(text).not.toMatch(/>\s+</);
});

it("is not kept busy by a call that never ends its elements", async () => {
  // In `textsOf` the attributes may not contain `<`, so each of the 100,000 attempts stops at the
  // next element. If they could, each would read on to the end of the text.
  const { status } = await call("api/31", "describeLayout", "<sObjectType ".repeat(100_000));
  expect(status).toBe(500);
});

it("calls web services of the org, which may refuse", async () => {
  const parameters = `<request><stringMap><key>key</key><value1>${ORDER}</value1></stringMap></request>`;
  expect((await call("class/DemoService", "CheckEntitlement", parameters)).status).toBe(200);
  const order = await technician.get(`/services/data/v35.0/sobjects/ZAVAZ__Service_Order__c/${ORDER}`);
  expect(order.body).toMatchObject({ ZAVAZ__Is_Entitlement_Performed__c: true });
  // Compares the whole list, so this has to come before "Refuse": a call is recorded before its
  // service runs, even if that throws.
  expect(org.webServiceCalls).toEqual([{ service: "DemoService.CheckEntitlement", recordId: ORDER }]);

  const refused = await call("class/DemoService", "Refuse", parameters);
  expect(refused).toMatchObject({ status: 500, text: expect.stringContaining("<faultstring>Billing is closed.<") });
  // The session is checked before the service is looked up, so the method's name doesn't matter
  // here.
  const stranger = await call("class/DemoService", "OrderSaved", "", "stranger");
  expect(stranger).toMatchObject({ status: 500, text: expect.stringContaining("<faultstring>INVALID_SESSION_ID: ") });
});

// The second path has no entry in `NAMESPACES`, so its call doesn't carry the namespace that the
// org expects.
it.each([
  ["api/28", "UNSUPPORTED_API_VERSION: "],
  ["class/UnknownNamespace", "There is no Check"],
])("refuses a call of %s in the way that clients read", async (path, reason) => {
  const { status, text } = await call(path, "Check", "");
  expect([status, text]).toEqual([500, expect.stringContaining(`<faultstring>${reason}`)]);
});
