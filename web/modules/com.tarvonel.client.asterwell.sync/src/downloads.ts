import { KLOR } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { type Cached, caching } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-cache";
import { logged } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import { explorerSync } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { DRAFT } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";
import { runAsOne } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { deleteFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { forgettingAllDue } from "./all-due.ts";
import {
  creatingAnew,
  creatingIfMissing,
  NAMES,
  tablesLeftEmpty,
  UNSENT,
  UNSENT_IDS_OF_EXPLORER,
} from "./own-tables.ts";
import { placingRecords } from "./placement.ts";
import { IBSyncProvider } from "./providers/installed-products.ts";
import { LocationSyncProvider } from "./providers/locations.ts";
import { AccountSyncProvider, ProductSyncProvider } from "./providers/products-and-accounts.ts";
import { RecordNameSyncProvider } from "./providers/record-names.ts";
import type { SyncProvider } from "./providers/sync-provider.ts";
import { IBTemplateSyncProvider } from "./providers/templates.ts";
import type { SyncRun } from "./sync-run.ts";
import { forgettingAskedAbout } from "./upload/conflicts.ts";
import { forgettingLostEdits } from "./upload/lost-edits.ts";
import { forgettingSent } from "./upload/sent-values.ts";
import { forgettingAttempt } from "./upload/unanswered.ts";

/** In this order, since each download depends on the results of the earlier ones. */
const DOWNLOADS = [
  IBSyncProvider,
  IBTemplateSyncProvider,
  LocationSyncProvider,
  ProductSyncProvider,
  AccountSyncProvider,
  RecordNameSyncProvider,
];

/**
 * Downloads a run's machines with everything that belongs to them. `first` downloads other records before, whose related
 * records are then included.
 */
export async function download(sync: SyncRun, first?: () => Promise<void>): Promise<SyncProvider[]> {
  await sync.createCopies();
  await first?.();
  const providers = DOWNLOADS.map((Provider) => new Provider(sync));
  for (const provider of providers) await provider.run();
  return providers;
}

/**
 * Moves everything that a run has downloaded into the device's tables and stores the time of the sync, all in one transaction.
 */
export async function finish(sync: SyncRun, providers: SyncProvider[]): Promise<void> {
  const cached = { ...timesOf(sync), ...(await userInfoOf(sync)) };
  const placed = await placingRecords(sync); // last, since the technician may be typing in Ferrodesk
  if (sync.isOver) throw new Error("The sync is over");
  for (const provider of providers) provider.tell("status");
  await runAsOne([
    ...ownTables(sync),
    ...forgettingGivenUp(sync),
    ...forgettingTakenBack(sync),
    ...placed,
    ...providers.flatMap((provider) => provider.cleanup()),
    ...("LastDataSyncTime" in cached ? [forgettingSent, forgettingAskedAbout, forgettingAllDue] : []),
    ...Object.entries(cached).map(([key, value]) => caching(key as keyof Cached, value)),
  ]);
  tellTimes(cached);
}

function tellTimes({ LastDataSyncTime, LastConfigSyncTime }: Partial<Cached>): void {
  const logger = KLOR.getLoggingService().getLogger();
  if (LastDataSyncTime) logger.info(`Updated last data sync time: ${LastDataSyncTime}`);
  if (LastConfigSyncTime) logger.info(`Updated last config sync time: ${LastConfigSyncTime}`);
}

/** Creates the tables that hold no records of the org. If the technician has changed, they are emptied. */
function ownTables({ isInitial, keepsUnsent }: SyncRun): Sql[] {
  if (!isInitial) return [];
  const personal = [...UNSENT, ...NAMES];
  const forgettingDrafts = sql`DELETE FROM ClientCache WHERE Key LIKE ${`${DRAFT}%`}`;
  return [
    ...[...tablesLeftEmpty(), "ClientCache"].map(creatingIfMissing),
    ...(keepsUnsent
      ? personal.map(creatingIfMissing)
      : [...personal.flatMap(creatingAnew), forgettingAttempt, forgettingDrafts, forgettingLostEdits]),
  ];
}

/**
 * Removes the edits that the technician has given up, except for records edited again since: there, the technician is asked
 * again.
 */
function forgettingGivenUp({ givenUp }: SyncRun): Sql[] {
  return givenUp.flatMap(({ Id, kept }) => {
    const conflict = sql`FROM ClientSyncConflict WHERE Action = 'SERVER_OVERRIDE' AND Id = ${Id}`;
    const logs = ["ClientSyncLog", "ClientSyncLogTransient"].map((log) => {
      const change = kept
        ? sql`UPDATE ${sqlName(log)} SET Fields = ${logged(kept).Fields}`
        : sql`DELETE FROM ${sqlName(log)}`;
      return sql`${change} WHERE Id IN (SELECT Id ${conflict})`;
    });
    return [...logs, sql`DELETE ${conflict}`];
  });
}

/** Edits that the technician has taken back leave nothing to decide. If they have edited the record again since, all stays. */
function forgettingTakenBack({ takenBack }: SyncRun): Sql[] {
  return takenBack.flatMap(({ Id, changedAt }) => [
    deleteFrom<string>("ClientSyncLog", { Id, LastModifiedDate: changedAt }),
    deleteFrom("ClientSyncConflict", { Id }, sql`Id NOT IN (${UNSENT_IDS_OF_EXPLORER})`),
  ]);
}

/** The time is when the run began, not when it ended: changes made in the org meanwhile belong to the next run. */
function timesOf({ type, isInitial, bringsConfiguration, http, startedAt }: SyncRun): Partial<Cached> {
  const time = http.firstSentAt ?? startedAt;
  return {
    ...((isInitial || type === "incremental") && { LastDataSyncTime: time }),
    ...(bringsConfiguration && { LastConfigSyncTime: time }),
  };
}

/**
 * Whose data this is. If no name were stored, the next sync would take the data for another technician's, and replace it
 * together with all unsent edits.
 */
async function userInfoOf(sync: SyncRun): Promise<Partial<Cached>> {
  const login = await explorerSync().getUserInfo();
  if (!login.UserName) {
    const isOwnerKnown = sync.type !== "initial" || sync.keepsUnsent;
    if (!isOwnerKnown) throw new Error("The device does not say who has signed in");
    return {};
  }
  const { UserId } = await sync.getServerUser();
  return { UserInfo: JSON.stringify({ ...login, UserId }) };
}
