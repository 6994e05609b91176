/*
 * Holds two tables with the same keys: what is asked before a long run, and what its progress
 * screen says. Both are records over LongRun, so a new kind doesn't compile until it has texts in
 * each. Nothing is translated here; the entries stay pairs of tag and English text, which keeps
 * them independent of the language in use when the module loads. Some texts contain markup, so
 * they have to be shown as such.
 */
import { WITHOUT_TAG } from "#toolkit/core/texts";
/** Texts about the runs during which the application can't be used. */
export type LongRun = "CONFIG" | "PURGE" | "INITIAL";
/**
 * The order matches the parameters of translate, so a pair can be spread into the call.
 * WITHOUT_TAG fills the first place where a text has no tag.
 */
export type Text = readonly [tag: string, text: string];

/** The question before such a run starts. */
export const QUESTIONS: Record<LongRun, { title: Text; text: Text; start: Text }> = {
  CONFIG: {
    title: ["IPAD006_TAG198", "Start Config Sync?"],
    text: [
      "IPAD006_TAG145",
      "Config Sync may take several minutes. During this activity you will be unable to use the Tarvonel application.",
    ],
    start: ["IPAD006_TAG202", "Start Sync"],
  },
  PURGE: {
    title: ["IPAD006_TAG199", "Start Data Purge?"],
    text: [
      WITHOUT_TAG,
      "Data Purge removes unused and out-of date items. During this activity you will be unable to use the Tarvonel application.",
    ],
    start: ["IPAD006_TAG201", "Start Purge"],
  },
  INITIAL: {
    title: ["IPAD006_TAG178", "Reset Application?"],
    text: [
      "IPAD006_TAG179",
      "Resetting the application erases <b>ALL</b> Tarvonel data from your phone and then restores data and configuration from the server.<br/><br/>This process cannot be undone.",
    ],
    start: ["IPAD006_TAG176", "Reset App"],
  },
};

/**
 * Narrows a plain string, so that it can then index QUESTIONS or PROGRESS. "PURGE" passes, while
 * "DATA" doesn't, since it has no entry.
 */
export function isLongRun(type: string): type is LongRun {
  // Looks at own keys only; with the "in" operator, an inherited name such as "toString" would
  // pass as well.
  return Object.hasOwn(QUESTIONS, type);
}

/** The texts of the progress screen for a run that takes the whole screen. */
export const PROGRESS: Record<LongRun, { title: Text; success: Text; progress: Text }> = {
  CONFIG: {
    title: ["IPAD006_TAG237", "Config Sync"],
    success: ["IPAD006_TAG227", "Your configuration has been updated."],
    progress: [
      "IPAD006_TAG188",
      "Tarvonel is synchronizing with the server to retrieve your latest configuration settings.",
    ],
  },
  PURGE: {
    title: ["IPAD006_TAG174", "Purge Sync"],
    success: ["IPAD006_TAG228", "Your data has been purged."],
    progress: [
      "IPAD018_TAG176",
      "Purging data removes old appointments and work orders from your device. They are not deleted from the server. You will be unable to use the application while purging.",
    ],
  },
  INITIAL: {
    title: ["IPAD006_TAG177", "Reset Application"],
    success: ["IPAD006_TAG214", "The Tarvonel application is now ready to use."],
    progress: [
      "IPAD006_TAG189",
      "Tarvonel is synchronizing with the server to retrieve your latest work orders and other items you need.",
    ],
  },
};
