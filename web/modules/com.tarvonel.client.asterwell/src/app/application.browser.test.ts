/*
 * Exercises the application's overlays in a real page: the ring that blocks the screen, the
 * questions about failed requests, and the message about records that Ferrodesk refuses to send.
 * The first two tests drive an Application directly without running it, while the last sends an
 * event through the client to a stub. The toolkit, captions and widget names are prepared once,
 * and the screen is cleared after each test.
 */
import { afterEach, beforeAll, expect, it, vi } from "vitest";
import { page } from "vitest/browser";
import { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { nameWidgets } from "#modules/com.tarvonel.client.asterwell.ui.components/src/vocabulary";
import { clearScreen, prepareToolkit } from "#toolkit/testing/page";
import { takeCaptionsAsText } from "#toolkit/toolkit";
import { Application } from "./application.ts";
import { hearFerrodesk } from "./ferrodesk-messages.ts";

beforeAll(() => {
  prepareToolkit();
  takeCaptionsAsText();
  nameWidgets();
});
afterEach(clearScreen);

it("turns its ring until everybody has given the screen back, and no longer when somebody does so twice", () => {
  const application = new Application();
  const rings = () => document.querySelectorAll("#spincenter").length;
  // The blocks outstanding after each step are 1, 2, 1, 0, 0, 1, 0. The fifth step gives back a
  // screen that is already free; if that counted as -1, the sixth step would reach just 0 and show
  // no ring.
  const seen = [1, 1, -1, -1, -1, 1, -1].map((step) => {
    if (step > 0) application.blockUI();
    else application.unblockUI();
    return rings();
  });
  expect(seen).toEqual([1, 1, 1, 0, 0, 1, 0]);
});

it("asks once about requests that fail together, and gives all the same answer", async () => {
  const application = new Application();
  const choices = [0, 1, 2].map(() => ({ onRetry: vi.fn(), onCancel: vi.fn() }));
  const [first, second, later] = choices;
  application.showRequestErrorDialog({ ...first, errorMessage: "<b>Row locked</b>" });
  // This arrives while the first question is still open, so it has to join that dialog; a single
  // Retry then answers both.
  application.showConnectionErrorDialog(second!);
  await expect.element(page.getByText("<b>Row locked</b>")).toBeVisible();
  expect(document.querySelectorAll("dialog")).toHaveLength(1);
  await page.getByRole("button", { name: "Retry" }).click();
  await vi.waitFor(() => expect(second!.onRetry).toHaveBeenCalledOnce());

  // A floating menu that was open before the question must not take the back key from it.
  const menu = Object.assign(document.createElement("div"), { className: "x-floating", popover: "manual" });
  document.body.append(menu);
  menu.showPopover(); // it was already open when the question appeared
  application.showConnectionWarningDialog(later!);
  await expect.element(page.getByRole("button", { name: "Continue" })).toBeVisible();
  application.goBack(); // as the back key does
  await vi.waitFor(() => expect(later!.onCancel).toHaveBeenCalledOnce());
  // The earlier requests keep their one retry each: cancelling the later question must not call
  // them again, nor retry the later one.
  expect(choices.map(({ onRetry }) => onRetry.mock.calls.length)).toEqual([1, 1, 0]);
  expect(document.querySelector("dialog")).toBeNull();
  menu.remove();
});

it("says what it means that Ferrodesk refuses to send its new records, and goes on", async () => {
  const handleAnsweredInsert = vi.fn();
  // The stub offers just the path to __syncs that this message needs, hence the cast below.
  const application = { getRootContainer: () => ({ __syncs: { handleAnsweredInsert } }) };
  hearFerrodesk(application as unknown as Application);
  const unsent = { a0S_local_1_1: "A value is missing" };
  const data = { error: { type: "REQUEST_REJECTED", message: "" }, unsent };
  const answer = { action: "SYNC", operation: "INSERT_LOCAL_RECORDS", type: "RESPONSE", data };
  KLOR.getClient().triggerEvent(new Event("EXTERNAL_MESSAGE", undefined, answer));
  await expect.element(page.getByText(/can't send its new records now/)).toBeVisible();
  await page.getByRole("button", { name: "Ok" }).click();
  // The refusal is still passed on after the message is closed: false for the failed insert, with
  // the reasons keyed by the records' local ids.
  await vi.waitFor(() => expect(handleAnsweredInsert).toHaveBeenCalledWith(false, unsent));
});
