/*
 * Checks the effect of confineStyle by computed styles, which stay live, so the same two objects
 * also show the state after the rules are removed.
 */
import { expect, it, vi } from "vitest";
import { confineStyle } from "./template-style.ts";

it("keeps a template's rules to its paper, and their text as it is", async () => {
  document.body.innerHTML = '<p>The screen</p><div id="root"></div>';
  const root = document.getElementById("root")!;
  const free = confineStyle(root, "#paper");
  // The stray brace spoils only the rule after it, so 90px stays. Pasted unparsed into the scope,
  // it would close the block early.
  const style = "<style>html body { color: red } p, .body { width: 90px } } p { width: 50px }</style>";
  root.innerHTML = `<div id="paper">${style}<p>The document</p></div>`;
  const [screen, paper] = [...document.querySelectorAll("p")].map((element) => getComputedStyle(element));
  await vi.waitFor(() => expect([paper!.color, paper!.width]).toEqual(["rgb(255, 0, 0)", "90px"]));
  expect([screen!.color, screen!.width === "90px"]).toEqual(["rgb(0, 0, 0)", false]);
  expect(root.innerHTML).toContain(style);
  free();
  expect(paper!.color).toBe("rgb(0, 0, 0)");
});
