/*
 * Tries out on one shared tablet what an office's own modules do to the edit page. Most cases are
 * rows of a table: a script that runs inside the page, and the outcome it has to give. Around each
 * script the test opens the edit page of a work order, waits until it can save, and leaves it
 * afterwards. Before each test two helpers are put on the page's global object, because a script
 * sent there can't reach the variables of this module.
 */
import { beforeEach, expect, it } from "vitest";
import type { ShellApplication } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { EditPage } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import type { LineSection } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import type { Device } from "./device.ts";
import { shareDevice } from "./shared-device.ts";

let tablet: Device;

shareDevice("tablet", ({ device }) => {
  tablet = device;
});

/**
 * `var` is needed here, because `let` and `const` wouldn't become properties of `globalThis`.
 */
declare global {
  /** The page on screen, for the scripts below. */
  var editPage: () => EditPage;
  var textOf: (selector: string) => Promise<string>;
}

beforeEach(() =>
  tablet.page.evaluate(() => {
    globalThis.editPage = () => KLOR.getCurrentApplication<ShellApplication>()!.getCurrentView() as EditPage;
    globalThis.textOf = async (selector) => {
      // The search is repeated at each round, since the element may be drawn late or replaced. An
      // element without text counts as not there yet, so a text that never comes ends in the
      // test's timeout.
      const shown = () => [...document.querySelectorAll<HTMLElement>(selector)].find((part) => part.checkVisibility());
      while (!shown()?.textContent) await new Promise((later) => setTimeout(later, 50));
      return shown()!.textContent.trim();
    };
  }),
);

it("keeps the actions of a record's page when an office's code snippet runs as it opens", async () => {
  await tablet.page.evaluate(async () => {
    const { Cache, execQuery } = com.tarvonel.client.offline.sal.model.utils;
    // Yields the page events of a layout as a subquery, so the database copies them from the edit
    // layout to the view layout by itself.
    const events = (layout: string) => `(SELECT json_extract(page_data, '$.header.pageEvents') FROM SFPageLayout
      WHERE page_layout_id = '${layout}')`;
    await execQuery({
      queryArray: [
        `UPDATE SFPageLayout SET page_data = json_set(page_data, '$.header.pageEvents', json(${events("PL_WO_EDIT")}))
          WHERE page_layout_id = 'PL_WO_VIEW'`,
        "DELETE FROM ClientCache WHERE key LIKE 'PURGE_ON_CONFIG_SYNC.GetPageLayout_%'",
      ],
    });
    // Comes after the change to the database: layouts kept in memory would otherwise hide the new
    // events, just as the cached rows deleted above would.
    Cache.resetAllJSCaches();
  });
  await editWorkOrder(2); // opens the record's page, and its menu
  await leave();
});

/**
 * The page may be on screen before its record is loaded. Scripts may start only when it can save,
 * its data is open and nothing blocks it.
 */
async function editWorkOrder(order: number): Promise<void> {
  await tablet.takeStep(order, "Edit work order");
  await tablet.page.waitForFunction(() => {
    const page = editPage();
    return "save" in page && page.dataModel?.isOpen && !page.isApplicationBlocked();
  });
}

const leave = () => tablet.page.evaluate(() => editPage().done());

it.each<[string, () => Promise<unknown>, unknown]>([
  [
    "checks lines in its own way",
    () => {
      const section = editPage().down<LineSection>("dpx.delivery.editlineitems")!;
      // Replaces the handler of this section alone, so the objection goes away with the page.
      section.validationHandler = () => ({ isValid: false, message: "No pump without a seal" });
      editPage().save();
      return textOf(".dpx-issues[role=button]");
    },
    "1 Issue Found",
  ],
  [
    "has rules of its own",
    () => {
      const rules = KLOR.Package("com.tarvonel.client.dpxbizrules.impl");
      const usual = KLOR.getClass("com.tarvonel.client.dpxbizrules.impl.BusinessRuleValidator")!;
      rules.Class("BusinessRuleValidator", usual, {
        evaluateBusinessRules() {
          // The first evaluation puts the usual class back, so the override serves one save and
          // doesn't reach the cases below.
          rules["BusinessRuleValidator"] = usual;
          return { errors: [{ message: "Call the customer first" }], warnings: [] };
        },
      });
      editPage().save();
      return textOf(".dpx-issues[role=button]");
    },
    "1 Issue Found",
  ],
  [
    "shows issues in its own way, and saves once it has no objection",
    async () => {
      const page = editPage();
      const calls: string[] = [];
      const note = (name: string) => () => void calls.push(name);
      const indicator = { hide: note("hide"), showIssues: note("show"), setIssues: note("set") };
      // Issues count as unconfirmed until they have been set twice. The first save notes hide,
      // set, show and stops. The second notes hide, set and, with two sets counted, hide again, as
      // it goes through.
      const own = { ...indicator, hasUnconfirmedIssues: () => calls.filter((name) => name === "set").length < 2 };
      page.issueIndicator = own as unknown as EditPage["issueIndicator"];
      const section = page.down<LineSection>("dpx.delivery.editlineitems")!;
      const additionalInfo = { isWarning: true };
      section.validationHandler = () => ({ isValid: true, message: "No seal", additionalInfo });
      page.quickSave();
      // The second save has to wait for the first to finish, or their calls would mix.
      while (page.__isSaving) await new Promise((later) => setTimeout(later, 50));
      page.quickSave();
      while (page.__isSaving) await new Promise((later) => setTimeout(later, 50));
      return calls;
    },
    ["hide", "set", "show", "hide", "set", "hide"],
  ],
  [
    "saves in its own way, more than once",
    async () => {
      const page = editPage();
      let saves = 0;
      const told = class {
        result() {
          // The office's class takes over the end of the save, so it has to unblock the page
          // itself. Otherwise the page would stay blocked.
          page.unblockApplication();
          saves++;
        }
      };
      KLOR.Package("com.example").Class("Saved", told);
      // Two rounds show that the class named here is used for each save, not just for the first:
      // `saves` goes from 0 to 2.
      for (const _ of ["once", "again"]) await page.__triggerSaveRecordEvent("quick save", "com.example.Saved", {});
      return saves;
    },
    2,
  ],
  [
    "refuses a save afterwards",
    () => {
      const state = { data: {}, syncInsertRecords: [], syncUpdateRecords: [], syncDeleteRecords: [] };
      // Hands the page the outcome of a save directly, with no data but an error. The promise
      // isn't awaited, as the message is what the script waits for.
      void editPage().onSaveTargetRecordComplete({ data: state, error: "The customer has called it off" });
      return textOf(".x-msgbox .x-msgbox-text, [role=alertdialog]");
    },
    expect.stringContaining("The customer has called it off"),
  ],
])("works with an office's module that %s", async (_, script, outcome) => {
  await editWorkOrder(1);
  // The script is sent to the page as text and its result comes back as a copy, so it may use only
  // globals and return plain data.
  expect(await tablet.page.evaluate(script)).toEqual(outcome);
  await leave();
});
