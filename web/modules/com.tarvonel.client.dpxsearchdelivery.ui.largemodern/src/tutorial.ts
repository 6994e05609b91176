/*
 * Shows newcomers, one time, that result tables can be folded. A completed sync of type INITIAL
 * raises a flag on the current application object, and the next call of showTutorial lowers it and
 * opens a popover at the first grid's title bar. Since offerTutorialToNewcomers only binds a
 * listener, it has to run before that sync completes. explainFolding ignores the flag, so it can
 * also be called on its own.
 */
import { KLOR } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { CollapsibleGrid } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { TutorialPopover as Popover } from "#modules/com.tarvonel.client.ui.components.modern/src/controls/tutorial-popover";
import { translateSearchWords } from "#toolkit/core/texts";
import { define, viewport } from "#toolkit/toolkit";

/** Set after the first sync of a device, whose technician is probably new to the application. */
interface Hinting {
  initialDpxSearchTutorialShown?: boolean;
}

export class TutorialPopover extends Popover {}

export function offerTutorialToNewcomers(): void {
  syncManager().bind("SYNC_COMPLETED", () => {
    const application = KLOR.getCurrentApplication() as Hinting | undefined;
    if (application && syncManager().getSyncType() === "INITIAL") application.initialDpxSearchTutorialShown = true;
  });
}

/** Explains once that results can be folded. */
export function showTutorial(grids: CollapsibleGrid[]): void {
  const application = KLOR.getCurrentApplication() as Hinting | undefined;
  if (!application?.initialDpxSearchTutorialShown) return;
  // Lowered before the popover opens, so that a second call returns early.
  application.initialDpxSearchTutorialShown = false;
  // Callers must pass at least one grid, because the first is used without a check.
  explainFolding(grids[0]!);
}

/** Points at the title of a table. */
export function explainFolding(grid: CollapsibleGrid): void {
  const html = translateSearchWords("Tap on the titles to expand and collapse the tables ");
  const tip = TutorialPopover.create({ html });
  // Each call creates a new popover, so a hidden one is destroyed rather than left in the
  // viewport.
  tip.on("hide", () => tip.destroy());
  viewport().add(tip);
  tip.showBy(grid.getTitleBar()!, "tc-bc?");
}

const api = "com.tarvonel.client.dpxsearchdelivery.ui.largemodern.api";
define(`${api}.TutorialPopover`, "dpxsearch.tutorial", TutorialPopover);
