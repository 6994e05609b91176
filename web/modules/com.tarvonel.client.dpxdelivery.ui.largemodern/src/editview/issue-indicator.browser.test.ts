/*
 * Checks in a browser how the issue indicator moves the focus, what its rows say and how long a
 * confirmation lasts. Each test loads the modules, prepares the toolkit and creates the indicator
 * by its xtype. That needs the import of editview.ts, which registers the classes; the type import
 * alone would load nothing.
 */
import { afterEach, expect, it } from "vitest";
import { page } from "vitest/browser";
import { loadModules } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/modules";
import { clearScreen, prepareToolkit } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { type Container, type TextField, viewport } from "#toolkit/toolkit";
import "../editview.ts";
import type { IssueIndicator } from "./issue-indicator.ts";

afterEach(clearScreen);

// Without errors, confirming both warnings leaves no rows, hides the indicator and returns the
// focus. With one error, all three rows stay: the error and the two confirmed warnings.
it.each([
  { errors: [], left: 0 },
  { errors: [{ message: "No problem description" }], left: 3 },
])(
  "takes the focus, and gives it back with the last warning, where the list goes unless $errors.length errors are left",
  async ({ errors, left }) => {
    loadModules();
    prepareToolkit();
    const shown = viewport().add<Container>({ xtype: "klor.verticalpanel" });
    const indicator = shown.add<IssueIndicator>({ xtype: "dpx.delivery.issueindicator" });
    const save = shown.add({ xtype: "klor.button", text: "Save" }).element;
    // Gives the indicator a focus to take and, in the first case, to give back.
    save.focus();
    indicator.setIssues({ errors, warnings: [{ message: "Planned for yesterday" }, { message: "No parts" }] });
    indicator.showIssues();
    expect(document.activeElement).toBe(indicator.element);
    // Two or three issues both have the plural text, so one query opens the list in either case.
    await page.getByText("Issues Found").click();
    await page.getByLabelText("Confirm: Planned for yesterday").click();
    await page.getByLabelText("Confirm: No parts").click();
    expect(document.querySelectorAll(".dpx-issue")).toHaveLength(left);
    expect(indicator.isHidden()).toBe(left === 0);
    expect(document.activeElement === save).toBe(left === 0);
  },
);

it("leaves the focus to somebody who is typing", () => {
  loadModules();
  prepareToolkit();
  const indicator = viewport().add<IssueIndicator>({ xtype: "dpx.delivery.issueindicator" });
  const { __input: input } = viewport().add<TextField>({ xtype: "klor.field.text" });
  input.focus();
  indicator.setIssues({ errors: [{ message: "No problem description" }], warnings: [] });
  indicator.showIssues();
  expect(document.activeElement).toBe(input);
});

it("says what a module has made of a warning, which can still be confirmed", async () => {
  loadModules();
  prepareToolkit();
  const indicator = viewport().add<IssueIndicator>({ xtype: "dpx.delivery.issueindicator" });
  // The method is protected, so the cast opens it for the test.
  const rows = indicator as unknown as { _getIssueItemConfig(type: string, issue: object): { message?: string } };
  const usual = rows._getIssueItemConfig;
  // Replaces the method on this one instance, as a module might. The usual one is called with the
  // indicator as "this", because it reads the row's xtype from there.
  rows._getIssueItemConfig = (type, issue) => {
    const row = usual.call(indicator, type, issue);
    return { ...row, message: `No. 7: ${row.message}` };
  };
  // The angle brackets must show up as text and not become an element.
  indicator.setIssues({ errors: [], warnings: [{ message: "No <seal>" }] });
  indicator.showIssues();
  indicator.__openList();
  await expect.element(page.getByText("No. 7: No <seal>")).toBeVisible();
  await page.getByRole("checkbox").click();
  // The tick confirms the issue's own message, so the changed text in the row doesn't matter.
  expect(indicator.hasUnconfirmedIssues()).toBe(false);
});

it("asks about a confirmed warning again only if it has been gone meanwhile", () => {
  loadModules();
  prepareToolkit();
  const indicator = viewport().add<IssueIndicator>({ xtype: "dpx.delivery.issueindicator" });
  const [date, parts] = [{ message: "Planned for yesterday" }, { message: "No parts" }];
  // The date warning is missing from the second round, so its confirmation has lapsed by the
  // third. "No parts" is there throughout and stays confirmed, so the second round asks nothing.
  const asks = [[date, parts], [parts], [date, parts]].map((warnings) => {
    indicator.setIssues({ errors: [], warnings });
    // Read before the loop below confirms everything.
    const isAsking = indicator.hasUnconfirmedIssues();
    for (const { message } of warnings) indicator.confirmWarning(message, true);
    return isAsking;
  });
  expect(asks).toEqual([true, false, true]);
});
