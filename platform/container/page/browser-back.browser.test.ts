/*
 * Checks that following a link within the page isn't reported as the back key, but going back
 * afterwards is.
 */
import { expect, it } from "vitest";
import { catchBrowserBack } from "./browser-back.ts";

it("isn't taken for the way back when a link leads to another place on the page, as some reports have them", async () => {
  const heard: string[] = [];
  document.addEventListener("backbutton", () => heard.push("back key"));
  window.addEventListener("popstate", () => heard.push(location.hash));
  catchBrowserBack();
  document.body.innerHTML = `<a href="#terms">Terms</a> <p id="terms">30 days</p>`;
  document.querySelector("a")!.click();
  await expect.poll(() => heard).toEqual(["#terms"]);
  history.back();
  await expect.poll(() => heard).toEqual(["#terms", ""]);
  // The click laid steps 1 to 10 and the link's entry was marked 10 too, so only this move, to 9,
  // goes down.
  history.back();
  await expect.poll(() => heard).toEqual(["#terms", "", "", "back key"]);
});
