/** What each sync of an explorer with a database of its own does, step by step. */
import { changeInFerrodesk } from "#modules/com.tarvonel.client.asterwell.offline.model/src/ferrodesk";
import { explorerSync, type SyncType } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { readTakingBack } from "./discarded-edits.ts";
import { download, finish } from "./downloads.ts";
import { ConfigSyncProvider } from "./providers/configuration.ts";
import { IncrementalSyncProvider } from "./providers/incremental.ts";
import { NewFieldsProvider } from "./providers/new-fields.ts";
import type { SyncProvider } from "./providers/sync-provider.ts";
import { TranslationProvider } from "./providers/translations.ts";
import { machinesToKeep, machinesWithUnsentWork } from "./purge.ts";
import type { SyncRun } from "./sync-run.ts";
import { tellOfClosedFields } from "./upload/closed-fields.ts";
import { settleNewRecords } from "./upload/new-records.ts";

interface Sync {
  /** What it says when it begins. */
  msg?: string;
  /** How many steps its progress bar has. A sync without steps goes on behind the screens. */
  steps?: number;
  perform(sync: SyncRun): Promise<void>;
}

export const SYNCS: Record<SyncType, Sync> = {
  /** Fills the device. What the same technician has not sent yet stays. */
  initial: {
    msg: "Starting Initial Sync",
    steps: 9,
    async perform(sync) {
      sync.keepsUnsent = !(await explorerSync().hasUserChanged());
      if (sync.keepsUnsent) {
        await settleNewRecords(sync);
        sync.IBs.push(...(await machinesWithUnsentWork()));
      }
      // another technician may have opened the page without a network, and so without his texts
      const texts = sync.keepsUnsent ? [] : [new TranslationProvider(sync)];
      const configuration = await runAll([...texts, new ConfigSyncProvider(sync)]);
      if (sync.keepsUnsent) await tellOfClosedFields(sync);
      await finish(sync, [...configuration, ...(await download(sync))]);
    },
  },

  /** Fills the device anew, and discards what was never sent. */
  reset: {
    msg: "Starting Initial Sync",
    steps: 9,
    async perform(sync) {
      const configuration = await runAll([new TranslationProvider(sync), new ConfigSyncProvider(sync)]);
      const records = await download(sync);
      const takingBack = await readTakingBack();
      await finish(sync, [...configuration, ...records]);
      await changeInFerrodesk(takingBack);
    },
  },

  /** Fetches the machines that the technician has chosen. */
  ib: {
    msg: "Starting IB sync",
    steps: 6,
    async perform(sync) {
      await settleNewRecords(sync);
      await finish(sync, await download(sync));
    },
  },

  /** Brings what the office has set up, and what stands in fields that are new to the technician. */
  config: {
    msg: "Downloading Configuration",
    steps: 3,
    async perform(sync) {
      const configuration = await runAll([new ConfigSyncProvider(sync), new NewFieldsProvider(sync)]);
      await tellOfClosedFields(sync);
      await finish(sync, configuration);
    },
  },

  /** Asks the org for what the technician's work orders need, and removes all other records. */
  purge: {
    msg: "Starting Data Purge",
    steps: 7,
    async perform(sync) {
      explorerSync().notify({ msg: "Before starting data purge" });
      explorerSync().notify({ type: "step", msg: "Starting Data Purge" });
      await settleNewRecords(sync);
      sync.IBs = await machinesToKeep();
      await finish(sync, await download(sync));
    },
  },

  /** Sends what the technician has changed, and fetches what others have. */
  incremental: {
    msg: "Starting Data Sync",
    perform: (sync) => new IncrementalSyncProvider(sync).run(),
  },

  /** Sends the new records for which Ferrodesk asks. */
  insert_local_records: {
    perform: (sync) => new IncrementalSyncProvider(sync).putInsertRequested(sync.recordIds),
  },
};

async function runAll(providers: SyncProvider[]): Promise<SyncProvider[]> {
  for (const provider of providers) await provider.run();
  return providers;
}
