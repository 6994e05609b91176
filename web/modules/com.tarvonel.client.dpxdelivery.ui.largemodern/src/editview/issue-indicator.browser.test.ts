import { afterEach, expect, it } from "vitest";
import { page } from "vitest/browser";
import { loadModules } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/modules";
import { clearScreen, prepareToolkit } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { viewport } from "#toolkit/toolkit";
import "../editview.ts";
import type { IssueIndicator } from "./issue-indicator.ts";

afterEach(clearScreen);

it.each([
  { errors: [], left: 0 },
  { errors: [{ message: "No problem description" }], left: 3 },
])(
  "closes the list and removes its line with the last warning where $errors.length errors are left",
  async ({ errors, left }) => {
    loadModules();
    prepareToolkit();
    const indicator = viewport().add<IssueIndicator>({ xtype: "dpx.delivery.issueindicator" });
    indicator.setIssues({ errors, warnings: [{ message: "Planned for yesterday" }, { message: "No parts" }] });
    indicator.showIssues();
    await page.getByText("Issues Found").click();
    await page.getByLabelText("Confirm: Planned for yesterday").click();
    await page.getByLabelText("Confirm: No parts").click();
    expect(document.querySelectorAll(".dpx-issue")).toHaveLength(left);
    expect(indicator.isHidden()).toBe(left === 0);
  },
);
