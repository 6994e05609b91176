/** What each sync of a stand-alone explorer does, step by step. */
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
  /** The message when it begins. */
  msg?: string;
  /** The number of steps in its progress bar. A sync without steps runs in the background. */
  steps?: number;
  perform(sync: SyncRun): Promise<void>;
}

export const SYNCS: Record<SyncType, Sync> = {
  /** Fills the device. Unsent changes stay if they are the same technician's. */
  initial: {
    msg: "Starting Initial Sync",
    steps: 9,
    async perform(sync) {
      sync.keepsUnsent = !(await explorerSync().hasUserChanged());
      if (sync.keepsUnsent) {
        await settleNewRecords(sync);
        sync.IBs.push(...(await machinesWithUnsentWork()));
      }
      // another technician may have opened the page without a network, and so without texts in their language
      const texts = sync.keepsUnsent ? [] : [new TranslationProvider(sync)];
      const configuration = await runAll([...texts, new ConfigSyncProvider(sync)]);
      if (sync.keepsUnsent) await tellOfClosedFields(sync);
      await finish(sync, [...configuration, ...(await download(sync))]);
    },
  },

  /** Fills the device again, and discards all unsent changes. */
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

  /** Downloads the office's settings, and the values of fields that are new to the technician. */
  config: {
    msg: "Downloading Configuration",
    steps: 3,
    async perform(sync) {
      const configuration = await runAll([new ConfigSyncProvider(sync), new NewFieldsProvider(sync)]);
      await tellOfClosedFields(sync);
      await finish(sync, configuration);
    },
  },

  /** Asks the org which records the technician's work orders need, and removes all others. */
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

  /** Sends the technician's changes, and fetches everybody else's. */
  incremental: {
    msg: "Starting Data Sync",
    perform: (sync) => new IncrementalSyncProvider(sync).run(),
  },

  /** Sends the new records that Ferrodesk asks for. */
  insert_local_records: {
    perform: (sync) => new IncrementalSyncProvider(sync).putInsertRequested(sync.recordIds),
  },
};

async function runAll(providers: SyncProvider[]): Promise<SyncProvider[]> {
  for (const provider of providers) await provider.run();
  return providers;
}
