/*
 * Talks over HTTP to an org that is started for these tests, and checks the status and the content
 * of its answers. One org and one signed-in technician serve all tests; a test that needs another
 * person signs in a second one. Whatever a test changes in the org, such as new records or the
 * page size, is still there for the tests after it.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { signIn, type Visitor } from "#org/testing/visitor";

let org: Org;
let technician: Visitor;

beforeAll(async () => {
  org = await startOrg();
  technician = await signIn(org);
});
afterAll(() => org.stop());

/**
 * The version in this address comes back in the addresses inside the answers, so the tests below
 * expect v35.0 there.
 */
function ask(query: string, service = "query") {
  return technician.get<{ totalSize: number; done: boolean; nextRecordsUrl?: string; records: { Id: string }[] }>(
    `/services/data/v35.0/${service}?${new URLSearchParams({ q: query })}`,
  );
}

it("puts fields of other records below their relationship, and null where there is none", async () => {
  // Two fields share the company and have to end up in one object, while the last path crosses two
  // references. Name is only used in the condition and must not appear in the records.
  const { body } = await ask(
    `SELECT Id, ZAVAZ__Company__r.Name, ZAVAZ__Company__r.Phone, ZAVAZ__Site__r.ZAVAZ__Account__r.Name
    FROM ZAVAZ__Installed_Product__c WHERE Name IN ('Seal Kit', 'Spare Pump No. 2002')`,
  );
  const account = { attributes: { type: "Account", url: "/services/data/v35.0/sobjects/Account/001000000000001AAA" } };
  expect(body).toEqual({
    totalSize: 2,
    done: true,
    records: [
      {
        attributes: expect.objectContaining({ type: "ZAVAZ__Installed_Product__c" }),
        Id: "a0I000000000003EAA",
        ZAVAZ__Company__r: { ...account, Name: "Northfield Dairy", Phone: "+49 431 5550101" },
        ZAVAZ__Site__r: expect.objectContaining({ ZAVAZ__Account__r: { ...account, Name: "Northfield Dairy" } }),
      },
      expect.objectContaining({ ZAVAZ__Company__r: null, ZAVAZ__Site__r: null }),
    ],
  });
});

it("hands out long answers page by page, each record once, although records change meanwhile", async () => {
  // The loop below reaches a second page only if there are more than 150 products.
  org.switches.pageSize = 150;
  const dispatcher = await signIn(org, "dispatch@demo.example");
  const seen: string[] = [];
  let page = await ask("SELECT Id FROM Product2 ORDER BY Name");
  const { totalSize } = page.body;
  for (;;) {
    seen.push(...page.body.records.map(({ Id }) => Id));
    if (page.body.done) break;
    // A product is added between pages. Its name sorts early, so if each page ran the query anew,
    // rows would move back and the last one of a page would come again.
    const { status } = await dispatcher.post("/services/data/v35.0/sobjects/Product2", { Name: "A new one" });
    expect(status).toBe(201);
    page = await technician.get(page.body.nextRecordsUrl!);
  }
  // The org is shared, so the page size is put back before the expectations, which may fail.
  org.switches.pageSize = 2000;
  // As many different ids as the first page announced means that none is missing; the same length
  // of the list means that none came twice.
  expect(new Set(seen).size).toBe(totalSize);
  expect(seen).toHaveLength(totalSize);
});

it("keeps an uploaded file as it came", async () => {
  // 255 and 128 are not valid UTF-8 here, so a detour through text would change these bytes.
  const content = Buffer.from([0, 255, 128, 13, 10]);
  const upload = await technician.post<{ id: string }>("/services/data/v60.0/sobjects/Attachment", {
    ParentId: "a0W000000000001EAA",
    Name: "photo.jpg",
    Body: content.toString("base64"),
  });
  expect(upload).toMatchObject({ status: 201, body: { success: true, errors: [] } });
  // Uses fetch directly to compare the raw bytes of the answer.
  const file = await fetch(`${org.address}/services/data/v60.0/sobjects/Attachment/${upload.body.id}/Body`, {
    headers: { Authorization: `Bearer ${technician.token}` },
  });
  expect(Buffer.from(await file.arrayBuffer())).toEqual(content);
  const found = await ask(`SELECT BodyLength FROM Attachment WHERE Id = '${upload.body.id}'`);
  // The length is that of the decoded file: 5 bytes, although they travel as 8 characters of
  // base64.
  expect(found.body.records[0]).toMatchObject({ BodyLength: 5 });
});

it("hands out the service report in the technician's language, but for the names of its signatures", async () => {
  const german = await signIn(org, "de@demo.example");
  const { body } = await german.get<string>("/services/data/v60.0/sobjects/Attachment/00P000000000010EAA/Body");
  expect(body).toContain(">Verwendete Teile</th>");
  // The placeholder has to survive the translation of the words around it.
  expect(body).toContain("'Summe: {0} EUR'");
  // Only the text for people is translated. 'Customer' is the name of the signature and stays.
  expect(body).toContain("{{$F.SIGNATURE('Customer','Unterschrift des Kunden','true')}}");
});

it("describes what can be chosen, and what somebody may do", async () => {
  const describe = (object: string) => technician.get(`/services/data/v32.0/sobjects/${object}/describe`);
  const { body } = await describe("ZAVAZ__Service_Order__c");
  // What may be created or deleted depends on the rights of the person who asks, here the
  // technician.
  expect(body).toMatchObject({ keyPrefix: "a0W", label: "Work Order", createable: true, deletable: false });
  const fields = body["fields"] as { name: string }[];
  // The list of choices must match in length and order, while other properties of the field are
  // ignored.
  expect(fields.find(({ name }) => name === "ZAVAZ__Purpose_of_Visit__c")).toMatchObject({
    controllerName: "ZAVAZ__Order_Type__c",
    picklistValues: [
      { value: "Breakdown", validFor: "gAAA" },
      { value: "Leak", validFor: "gAAA" },
      { value: "Inspection", validFor: "QAAA" },
      { value: "Calibration", validFor: "YAAA" },
      { value: "Start-up", validFor: "IAAA" },
    ],
  });
  // An object that the technician may not see answers like one that doesn't exist.
  expect((await describe("ZAVAZ__Travel_Policy__c")).status).toBe(404);

  const colleague = await signIn(org, "de@demo.example");
  const german = await colleague.get("/services/data/v32.0/sobjects/ZAVAZ__Service_Order__c/describe");
  // Only labels change with the language. The value stays "Open", since that is what records hold.
  expect(german.body).toMatchObject({
    label: "Arbeitsauftrag",
    fields: expect.arrayContaining([
      expect.objectContaining({
        label: "Auftragsstatus",
        picklistValues: expect.arrayContaining([expect.objectContaining({ value: "Open", label: "Offen" })]),
      }),
    ]),
  });
});

// The requests are functions because the table is built before beforeAll has set the org and the
// technician.
it.each([
  [
    "a stranger",
    () => fetch(`${org.address}/services/data/v60.0/query?q=SELECT+Id+FROM+User`),
    401,
    "INVALID_SESSION_ID",
  ],
  ["a wrong field", () => ask("SELECT Colour FROM Account"), 400, "INVALID_FIELD"],
  [
    "a version that has been retired",
    () => technician.get("/services/data/v24.0/limits"),
    410,
    "UNSUPPORTED_API_VERSION",
  ],
  ["a version that is written in another way", () => technician.get("/services/data/35.0/limits"), 404, "NOT_FOUND"],
  ["a version that is still to come", () => technician.get("/services/data/v99.0/limits"), 404, "NOT_FOUND"],
  ["a field twice", () => ask("SELECT Id, Name, name FROM Account"), 400, "INVALID_FIELD"],
  [
    "somebody else's event",
    () => technician.get("/services/data/v60.0/sobjects/Event/00U000000000012EAA"),
    404,
    "NOT_FOUND",
  ],
  [
    "JSON that calls itself plain text",
    () =>
      technician.post(
        "/services/data/v60.0/sobjects/Attachment",
        { Name: "photo.jpg" },
        { "Content-Type": "text/plain" },
      ),
    415,
    "APEX_ERROR",
  ],
])("refuses %s", async (_, request, status, errorCode) => {
  const answer = await request();
  // A direct fetch gives a Response whose JSON is still to be read; the visitor's answers have
  // their body already.
  const body = answer instanceof Response ? await answer.json() : answer.body;
  // Expects exactly one error in the list and compares only its code. Status 415 has no code of
  // its own in the data API, so the usual one remains.
  expect([answer.status, body]).toMatchObject([status, [{ errorCode }]]);
});
