import { expect, it } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";

const read = (xml: string) => KLOR.xmlToJson(KLOR.stringToXML(xml)!);

it.each([
  [
    "a fault of the server",
    '<e:Envelope xmlns:e="urn:e"><e:Body><e:Fault><faultstring>No access</faultstring></e:Fault></e:Body></e:Envelope>',
    { Envelope: { Body: { Fault: { faultstring: "No access" } } } },
  ],
  ["truth values and numbers", "<a><b>true</b><c>1</c><d/></a>", { a: { b: true, c: "1", d: {} } }],
  ["repeated texts", "<a><b>1</b><b>2</b></a>", { a: { b: [{ "#text": "1" }, { "#text": "2" }] } }],
  ["names that every object has", "<a><constructor>1</constructor></a>", { a: { constructor: "1" } }],
  ["an element between texts", "<a>x<b/>y</a>", { a: ["x", "y"] }],
])("reads %s", (_, xml, data) => {
  expect(read(xml)).toEqual(data);
});

it("finds elements and attributes by name and by namespace", () => {
  const text = '<r xmlns:p="urn:p"><p:a p:n="12px" n="7"/><a/><b><a/></b></r>';
  const xml = new KLOR.XMLObj(text, true);
  const first = xml.getFirstElementByTagName("a", "urn:p");
  expect([xml.getElementsByTagName("a").length, xml.getElementName(first!), xml.getPrefix4NS("urn:p")]).toEqual([
    2,
    "p:a",
    "p",
  ]);
  expect([xml.getAttributeValueAsInt("n", "urn:p", first), xml.getAttributeValue("n", null, first)]).toEqual([12, "7"]);
  expect([xml.getAttributeValue("n"), xml.getAttributeValueAsInt("none", null, first)]).toEqual([null, 0]);
});

it("refuses what is not well-formed", () => {
  expect(() => KLOR.stringToXML("<a>")).toThrow("Invalid XML");
  expect(KLOR.stringToXML("")).toBeNull();
});

it("writes data so that it reads back, whatever the texts hold", () => {
  const data = { a: [1, null, 2], b: { c: `x<y & "z" it's`, d: null }, e: "" };
  const xml = KLOR.toXML(data, "r");
  expect(xml).toBe("<r><a>1</a><a>2</a><b><c>x&lt;y &amp; &quot;z&quot; it&#39;s</c></b><e></e></r>");
  expect(read(xml)).toMatchObject({ r: { b: { c: data.b.c } } });
  expect(read(KLOR.toXML({ r: "two\vlines \ud83d 😀" }))).toEqual({ r: "twolines  😀" });
});
