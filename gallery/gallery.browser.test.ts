import axe from "axe-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { Container } from "#toolkit/toolkit";
import { showWidgets } from "./widgets.ts";

let shown: Container;
beforeAll(async () => {
  shown = showWidgets();
  await new Promise((done) => setTimeout(done, 300));
});
afterAll(() => shown.destroy());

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
