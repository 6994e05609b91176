/*
 * Opens dialogs in a browser and answers them by mouse and keyboard, to check how they show
 * markup, in which order an alert tells its listeners and where a prompt puts the focus.
 */
import { afterEach, beforeAll, expect, it } from "vitest";
import { page, userEvent } from "vitest/browser";
import { KLOR } from "#lib/utils";
import { NotificationManager } from "#toolkit/shared/notifications";
import { clearScreen, prepareWidgets } from "./testing/page.ts";

beforeAll(prepareWidgets);
afterEach(clearScreen);

it("shows what a server has said as text", async () => {
  new NotificationManager().errorMessage({ message: [{ message: "<img src=x> is no id" }, { message: "second" }] });
  await expect.element(page.getByText("<img src=x> is no id")).toBeVisible();
  await userEvent.click(page.getByRole("button", { name: "OK" }));
});

it("calls an alert's handler after those who wait for its answer", async () => {
  const heard: string[] = [];
  // The handler is given first but heard last: the alert in popups.ts adds it to the answer's
  // listeners only once the answer has come, behind the one that is added below.
  const answer = KLOR.Msg.alert({ text: "Parts have arrived", handler: (button) => heard.push(`handler: ${button}`) });
  answer.done((button) => heard.push(`answer: ${button}`));
  await userEvent.click(page.getByText("Parts have arrived")); // or the next tap might be the second of a double one
  await userEvent.click(page.getByRole("button", { name: "OK" }));
  await expect.poll(() => heard).toEqual(["answer: OK", "handler: OK"]);
});

it("asks for a text with the keyboard in it, also below a long message", async () => {
  await page.viewport(640, 200);
  const answer = KLOR.Msg.prompt({ text: "Why was the visit moved? ".repeat(40), defaultValue: "" });
  // Nothing is clicked before, so the text arrives only if the prompt has focused its input by
  // itself.
  await userEvent.keyboard("No parts{Enter}");
  // The callback gets the button and the text as two arguments; a plain await would keep only the
  // first.
  expect(await new Promise((done) => answer.then((...given: unknown[]) => done(given)))).toEqual(["OK", "No parts"]);
});
