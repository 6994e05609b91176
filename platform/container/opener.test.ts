/*
 * Checks which links are accepted and in what form they come back, how phone numbers and mail
 * fields become links, and which file names count as documents. The tests look only at returned
 * values and thrown errors.
 */
import { expect, it } from "vitest";
import { isDocument, mailLink, outsideLink, phoneLink } from "#container/opener";

it.each([
  "https://maps.example/?q=a b",
  "tel:+4930123",
  "mailto:ann@acme.example?subject=Attached%20to%20the%20pump&body=x%26attach",
])("opens %s", (link) => expect(outsideLink(link)).toBe(link));

// By the syntax of URLs, "pump.example:" could be a scheme, so a host with a port has to be told
// apart from one.
it.each(["www.acme.example/visits?at=10:30", "pump.example:8080/state", "192.168.0.5:8080"])(
  "opens %s as a web page",
  (link) => expect(outsideLink(link)).toBe(`http://${link}`),
);

// The scheme is compared without regard to case, yet the link comes back as it was written.
it("opens a program of the customer's own only where the container is told of it", () => {
  expect(outsideLink("Acme.Pumps://orders?id=7", ["acme.pumps"])).toBe("Acme.Pumps://orders?id=7");
  expect(() => outsideLink("pumps://orders", ["acme.pumps"])).toThrow("not opened");
});

// A bracketed zero is dropped after a country code and kept without one. An extension follows a
// comma, and "#" is escaped, since it would begin a fragment.
it.each([
  ["+49 (0)431 12-0", "+49431120"],
  ["(0431) 12 ext. 7", "043112,7"],
  ["(0) 431 12", "043112"],
  ["0431 12#7", "043112%237"],
  ["٠٥٠ ١٢٣", "050123"],
  ["＋８１（０）３ー１２３", "+813123"],
])("calls %s by dialling %s", (phone, dialled) => expect(phoneLink(phone)).toBe(`tel:${dialled}`));

it("addresses a mail so that every mail program reads it", () => {
  expect(mailLink("ann@acme.example", "Pump & seal", "")).toBe(
    "mailto:ann@acme.example?subject=Pump%20%26%20seal&body=",
  );
});

// A mailto link is refused too once it names an attachment.
it.each([
  "file:///etc/passwd",
  "ms-msdt:/id PCWDiagnostic",
  "search-ms:query=x",
  "smb://host/share",
  " JavaScript:alert(1)",
  "mailto:ann@acme.example?subject=x&Attachment=/etc/passwd",
])("never opens %s", (link) => expect(() => outsideLink(link)).toThrow("not opened"));

// The last ending decides, whatever its case: "invoice.pdf.desktop" is no document.
it.each([
  ["manual.PDF", true],
  ["photo.jpeg", true],
  ["setup.exe", false],
  ["console.msc", false],
  ["link.url", false],
  ["masts.kmz", true],
  ["invoice.pdf.desktop", false],
  ["noname", false],
])("%s is a document: %s", (file, is) => expect(isDocument(file)).toBe(is));
