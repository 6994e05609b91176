// Measures what has to stay fast, each as a ratio to a limit or to a simpler way in the same run: `name ratio (goal ratio)`.
// Words after "--" choose measurements: `npm run bench -- events`.
import { measureBridge } from "./bridge.ts";
import { measureCalendar } from "./calendar.ts";
import { measureDataSync } from "./data-sync.ts";
import { measureDocuments } from "./documents.ts";
import { measureEvents } from "./events.ts";
import { measureExplorer } from "./explorer.ts";
import { measureFiles } from "./files.ts";
import { measureInitialSync } from "./initial-sync.ts";
import { measurePhone } from "./phone.ts";
import { measurePrices } from "./prices.ts";
import { measureRecords } from "./records.ts";
import { measureRestart } from "./restart.ts";
import { measureRules } from "./rules.ts";
import { measureScreens } from "./screens.ts";
import { measureSearch } from "./search.ts";
import { measureStart } from "./start.ts";
import { measureTransactions } from "./transactions.ts";
import { measureUpload } from "./upload.ts";
import { measureWidgets } from "./widgets.ts";

/**
 * A share with no unit: the measured time or count against its yardstick. In the measurements of
 * the bridge, the calendar and the events, a higher ratio is worse.
 */
export interface Measurement {
  name: string;
  ratio: number;
  /**
   * Only printed beside the ratio. A ratio above it neither stops the run nor changes the exit
   * code.
   */
  goal: number;
}

/**
 * The keys are the words that the command line takes. Their order here is also the order of the
 * run, whatever the order of the words.
 */
const measurements: Record<string, () => Promise<Measurement[]>> = {
  start: measureStart,
  restart: measureRestart,
  events: measureEvents,
  bridge: measureBridge,
  records: measureRecords,
  rules: measureRules,
  prices: measurePrices,
  transactions: measureTransactions,
  screens: measureScreens,
  phone: measurePhone,
  sync: measureInitialSync,
  changes: measureDataSync,
  upload: measureUpload,
  files: measureFiles,
  widgets: measureWidgets,
  calendar: measureCalendar,
  search: measureSearch,
  documents: measureDocuments,
  explorer: measureExplorer,
};

const chosen = process.argv.slice(2);
const unknown = chosen.filter((name) => !(name in measurements));
// Checked before the first measurement, so that a misspelled word doesn't show up only after
// minutes of work.
if (unknown.length > 0) {
  console.error(`There is no ${unknown.join(", ")}. Choose of these: ${Object.keys(measurements).join(", ")}`);
  process.exit(1);
}

// One at a time, since measurements that ran together would slow each other down.
for (const [name, measure] of Object.entries(measurements)) {
  // Without any words, everything runs.
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  // This `name` hides the key of the loop around it. One key can print several lines, as
  // `calendar` does with its two ratios.
  for (const { name, ratio, goal } of await measure()) {
    console.log(`${name} ${ratio.toFixed(2)} (goal ${goal.toFixed(1)})`);
  }
}
