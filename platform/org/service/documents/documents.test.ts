/*
 * Takes a signed report through its whole course: a technician uploads the signature and the HTML,
 * a device asks for the PDF twice at once, and the technician looks up what is attached to the
 * work order in the end. The steps build on each other, since the answer to SUBMIT_DOCUMENT
 * differs before and after printing.
 */
import { readFile } from "node:fs/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { entryOf } from "#org/service/envelope";
import { type Device, takeDevice } from "#org/testing/device";
import { signIn, type Visitor } from "#org/testing/visitor";

const ORDER = "a0W000000000001EAA";

let org: Org;
let device: Device;
let technician: Visitor;
beforeAll(async () => {
  org = await startOrg();
  device = await takeDevice(org);
  technician = await signIn(org);
});
afterAll(() => org.stop());

async function upload(Name: string, content: Buffer | string): Promise<string> {
  const Body = Buffer.from(content).toString("base64");
  const file = { ParentId: ORDER, Name, Body };
  return (await technician.post<{ id: string }>("/services/data/v60.0/sobjects/Attachment", file)).body.id;
}

it("prints a signed document once, however often it is asked for", async () => {
  const signature = await upload("Customer.png", await readFile("platform/org/demonstration/files/pump.png"));
  // The `src` leads to the device's storage, so the picture has to be found by the name in
  // `klor-data`. The script would empty the page if it ran, and the picture would be missing from
  // the PDF.
  const html = await upload(
    "WO_REPORT_1.html",
    `<p>Service report</p><img src="/storage/Customer.png" klor-data="Customer.png"><script>document.body.innerHTML = ""</script>`,
  );
  const ids = [
    { key: "HTMLID", values: [html] },
    { key: "SIGNATURE", values: [signature] },
  ];
  const submitted = await device.sync("SUBMIT_DOCUMENT", ids);
  expect(entryOf(submitted.valueMap, "HTMLID")!.values).toEqual([]);

  // The second request must wait for the same printing or find it done; both report DONE.
  const answers = await Promise.all([device.sync("GENERATE_PDF", ids), device.sync("GENERATE_PDF", ids)]);
  for (const { valueMap } of answers) expect(valueMap).toEqual([...ids, { key: "STATUS", value: "DONE" }]);
  expect(entryOf((await device.sync("SUBMIT_DOCUMENT", ids)).valueMap, "DELETE_ID")!.values).toEqual([signature]);

  // The pattern fits the HTML as well as any PDF, so a single result shows that the PDF has
  // replaced it.
  const query = `SELECT Id, Name, BodyLength FROM Attachment WHERE ParentId = '${ORDER}' AND Name LIKE 'WO_REPORT%'`;
  const { body } = await technician.get<{ records: { Id: string; Name: string; BodyLength: number }[] }>(
    `/services/data/v36.0/query?${new URLSearchParams({ q: query })}`,
  );
  expect(body.records.map(({ Name }) => Name)).toEqual(["WO_REPORT_1.pdf"]);
  const pdf = await technician.get<string>(`/services/data/v60.0/sobjects/Attachment/${body.records[0]!.Id}/Body`);
  expect(pdf.body).toMatch(/^%PDF-/);
  expect(pdf.body).toContain("/Subtype /Image"); // the signature
});
