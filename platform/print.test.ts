/*
 * Prints small documents with a real Chromium and reads the PDF back through textOfPages, so the
 * expectations are about what reaches the paper, not about styles. Whatever has to be found again
 * is therefore a word: table cells carry numbered ones, and drawings are SVG with text inside.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, it, vi } from "vitest";
import { printDocument } from "./print.ts";
import { textOfPages } from "./testing/pdf-pages.ts";

it("breaks pages between the rows of a table, and repeats its head, but not the total", async () => {
  const numbers = Array.from({ length: 60 }, (_, index) => index + 1);
  // A row is five lines high, with a numbered word in its first and last, so a page break inside
  // it would put the two on different pages.
  const rows = numbers.map((number) => `<tr><td>begin${number}<br>of<br>a<br>part<br>end${number}</td></tr>`);
  const [head, foot] = ["<thead><tr><th>Part</th></tr></thead>", "<tfoot><tr><td>Total</td></tr></tfoot>"];
  const pdf = await printDocument(`<table>${head}${rows.join("")}${foot}</table>`, { format: "A4" });
  const pages = textOfPages(pdf).map((text) => text.split(/\s+/));
  expect(pages.length).toBeGreaterThan(4);
  for (const words of pages) expect(words).toContain("Part");
  // A browser repeats a tfoot on each page by itself, so this must be false for all pages but the
  // last.
  expect(pages.map((words) => words.includes("Total"))).toEqual(pages.map((_, page) => page === pages.length - 1));
  const pageOf = (word: string) => pages.findIndex((words) => words.includes(word));
  for (const number of numbers) expect([number, pageOf(`begin${number}`)]).toEqual([number, pageOf(`end${number}`)]);
});

it.each(["", "@page { size: A5 landscape; margin: 30mm }", "div { direction: rtl }"])(
  "prints the last column of a wide table (%s)",
  async (rules) => {
    // Twenty cells of at least 100px need 2000px, but A4 is only about 794px wide: the last column
    // fits only if the page is shrunk.
    const cells = Array.from(
      { length: 20 },
      (_, index) => `<td style="min-width:100px;border:1px solid;text-align:right">Column${index}</td>`,
    );
    const pdf = await printDocument(`<style>${rules}</style><div><table><tr>${cells.join("")}</tr></table></div>`, {
      format: "A4",
    });
    expect(textOfPages(pdf).join()).toContain("Column19");
  },
);

it("prints drawings as well as photos", async () => {
  const drawing = Buffer.from(
    '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="9"><text y="9">Logo</text></svg>',
  );
  // The drawing comes without a type, so printDocument has to tell it by its first characters. The
  // missing picture mustn't stop the print.
  const readPicture = async (path: string) => (path === "/logo" ? drawing : undefined);
  const pdf = await printDocument('<img src="/logo"><img src="/missing">', { format: "A4", readPicture });
  expect(textOfPages(pdf).join()).toContain("Logo");
});

it("prints pictures from the web where there is a connection, and nothing else from there", async () => {
  const asked: string[] = [];
  const web = createServer(({ url = "" }, answer) => {
    asked.push(url);
    if (url === "/private") answer.setHeader("Content-Type", "text/html").end("Sign in");
    else answer.end('<svg xmlns="http://www.w3.org/2000/svg" width="90" height="9"><text y="9">Logo</text></svg>');
  });
  await once(web.listen(0, "127.0.0.1"), "listening");
  const address = `http://127.0.0.1:${(web.address() as AddressInfo).port}`;
  // Torn would be printed as the alternative text if the sign-in page were taken for a picture, or
  // if the image without a source weren't hidden.
  const html = `<link rel="stylesheet" href="${address}/rules"><img src="${address}/logo"><iframe src="${address}/page"></iframe>
    <img alt="Torn" src="${address}/private"><img alt="Torn"><picture><source srcset="${address}/small"><img></picture>`;
  const print = async (isOffline: boolean) =>
    textOfPages(await printDocument(html, { format: "A4", isOffline })).join();
  expect(await print(true)).not.toContain("Logo");
  const text = await print(false);
  expect(text.match(/Logo/g)).toHaveLength(2);
  expect(text).not.toContain("Torn");
  // Each address comes once although printDocument opens the page twice, and the offline print has
  // added none.
  expect(asked).toEqual(["/logo", "/private", "/small"]);
  web.close();
});

it("prints all that was typed, also where the template left little room for it", async () => {
  const lines = Array.from({ length: 30 }, (_, index) => `Remark${index}`);
  const field = `<textarea style="height:40px">${lines.join("\n")}</textarea>`;
  const text = textOfPages(await printDocument(field, { format: "A4" })).join();
  for (const line of lines) expect(text).toContain(line);
});

it("prints also where the browser's sandbox can't start", async () => {
  // Any id but 0 makes printDocument try the sandbox first and start without it if that fails.
  const user = vi.spyOn(process, "getuid").mockReturnValue(1000); // root, as whom tests mostly run, has none
  expect(textOfPages(await printDocument("Pump", { format: "A4" })).join()).toContain("Pump");
  user.mockRestore();
});
