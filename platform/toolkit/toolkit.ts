/*
 * Gathers the toolkit's modules behind one import and offers a few of their functions on
 * KLOR.toolkit as well. Importing it already has effects: the structural style sheet is added to
 * the page and KLOR.toolkit is set. Both ways lead to the same objects, so texts that a language
 * pack replaces through speak also change for code that imports texts.
 */
import { KLOR } from "#lib/utils";
import { byId, byItemId, byType } from "./core/by-id.ts";
import { viewport } from "./core/viewport.ts";
import { texts } from "./own-texts.ts";
import "./theme/structure.ts";

/**
 * Exists for the type checker alone. Taking the type from the object itself keeps the two in step
 * when a member is added.
 */
declare module "#lib/utils" {
  interface Klor {
    toolkit: typeof toolkit;
  }
}

/** The part of the toolkit that language packs and other windows can use on a page. */
const toolkit = {
  byId,
  byItemId,
  byType,
  viewport,
  /** Replaces the toolkit's own texts by those of a language pack. */
  speak(pack: { texts: Partial<typeof texts> }): void {
    // Changes the one texts object in place, so whoever reads from it later gets the new words.
    // Keys that the pack leaves out keep their present text, and strings copied from it earlier
    // stay as they were.
    Object.assign(texts, pack.texts);
  },
};

// Runs after the modules exported below have been evaluated, so their top-level code can't use
// KLOR.toolkit yet.
KLOR.toolkit = toolkit;

export * from "./controls/button.ts";
export * from "./controls/button-set.ts";
export * from "./controls/carousel.ts";
export * from "./controls/label.ts";
export * from "./controls/panel.ts";
export * from "./controls/tab-panel.ts";
export * from "./controls/title-bar.ts";
export * from "./core/by-id.ts";
export * from "./core/captions.ts";
export * from "./core/component.ts";
export * from "./core/configurable.ts";
export * from "./core/container.ts";
export * from "./core/gestures.ts";
export * from "./core/layout.ts";
export * from "./core/mask.ts";
export * from "./core/measure-soon.ts";
export * from "./core/menu-keys.ts";
export * from "./core/observable.ts";
export * from "./core/registry.ts";
export * from "./core/scroller.ts";
export * from "./core/tell-found.ts";
export { isWriting, searchByTyping } from "./core/type-ahead.ts";
export * from "./core/viewport.ts";
export * from "./data/model.ts";
export * from "./data/store.ts";
export * from "./fields/beginning.ts";
export * from "./fields/check-field.ts";
export * from "./fields/field.ts";
export * from "./fields/field-set.ts";
export * from "./fields/file-field.ts";
export * from "./fields/file-size.ts";
export * from "./fields/number-field.ts";
export * from "./fields/number-format.ts";
export * from "./fields/picker-field.ts";
export * from "./fields/select-field.ts";
export * from "./fields/slider-field.ts";
export * from "./fields/spinner-field.ts";
export * from "./fields/text-area-field.ts";
export * from "./fields/text-field.ts";
export * from "./fields/toggle-field.ts";
export * from "./own-texts.ts";
export * from "./popups/message-box.ts";
export * from "./popups/picker.ts";
export * from "./popups/sheet.ts";
export * from "./views/grid.ts";
export * from "./views/list.ts";
export * from "./views/record-view.ts";
export * from "./views/template.ts";
export * from "./views/tree.ts";
export type { NodeRecord, TreeNode } from "./views/tree-rows.ts";
