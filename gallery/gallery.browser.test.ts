/*
 * Opens the tablet, phone and explorer galleries one after another in the same document and checks
 * each page once it has been drawn. Axe looks for barriers to use, and a second test makes sure
 * that markup inside the sample data is shown as plain text.
 */
import axe from "axe-core";
import { beforeAll, describe, expect, it } from "vitest";
import { clearScreen } from "#toolkit/testing/page";

describe.each([
  ["tablet", () => import("./gallery.ts")],
  ["phone", () => import("./phone.ts")],
  ["page of the explorer", () => import("./explorer.ts")],
])("a %s", (_face, open) => {
  beforeAll(async () => {
    clearScreen();
    await open();
    await new Promise((done) => setTimeout(done, 300));
  });

  it("can be used by everybody, also by ear and by keyboard", async () => {
    const { violations } = await axe.run(document.body, { resultTypes: ["violations"] });
    const found = violations.map(
      ({ id, help, nodes }) => `${id}: ${help}\n${nodes.map((node) => node.html.slice(0, 200)).join("\n")}`,
    );
    expect(found.join("\n\n")).toBe("");
  });

  it("never takes a text from a record for markup", () => {
    expect(document.querySelectorAll("img[src=x]")).toHaveLength(0);
    expect(document.body.textContent).toContain("<img src=x");
  });
});
