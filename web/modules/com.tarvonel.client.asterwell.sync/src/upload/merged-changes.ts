/** The technician's changes to existing records, merged with the org's current versions. */

import { packageName } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { editsIn, logged } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/own-log";
import { readWaitingInFerrodesk } from "#modules/com.tarvonel.client.asterwell.offline.model/src/ferrodesk";
import { objectOf, type StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { toStoredValues } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { groupsOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/groups";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import type { FieldValues } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  type Disputed,
  type Edit,
  isSame,
  type Kind,
  merge,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/merge";
import { linksOfMachines } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/moved-machines";
import { kindsOfLinks, readParts } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/part-links";
import { UNSENT_IDS_OF_EXPLORER } from "../own-tables.ts";
import type { SyncRun } from "../sync-run.ts";
import { notingDispute } from "./conflicts.ts";
import { readSent } from "./sent-values.ts";
import type { WaitingChange } from "./waiting-changes.ts";

export interface Change extends WaitingChange {
  /** The org accepts the change if nobody has changed the record after this time. */
  until?: string;
}

type Version = StoredRecord & { LastModifiedDate: string };

/** Returns the changes that can be sent, and statements that note a conflict for others. Some may have been taken back. */
export async function mergeWithOrg(
  sync: SyncRun,
  given: readonly Change[],
): Promise<{ undisputed: Change[]; notes: Sql[] }> {
  const waiting = await readWaitingInFerrodesk(); // first, since the org may get some of it at any moment
  const [versions, sent] = [await readVersions(sync, given), await readSent()];
  const machines = given.filter(({ objectName }) => objectName === objectOf("IB")).map(({ Id }) => Id);
  const parts = await readParts({ read: (query) => execQuery({ query }), unsent: UNSENT_IDS_OF_EXPLORER }, machines);
  const notes: Sql[] = [];
  const undisputed: Change[] = [];
  for (const before of given) {
    const { Id, objectName } = before;
    const version = versions.get(Id);
    // the technician may have typed over their own text from Ferrodesk
    const gone = [...(sent.get(Id) ?? []), ...(waiting.get(Id)?.known ?? [])];
    const kinds = version && before.edits ? kindsOfLinks([before.edits], version, parts.get(Id)) : {};
    const change = version ? stillWanted(sync, before, kinds, gone) : before;
    if (!change) {
      sync.takenBack.push(before);
      continue;
    }
    const disputed = version ? disputedIn(change, kinds, version, gone) : {};
    const until = undisputedUntil(sync, change, disputed, version);
    const isNews = until !== before.until; // otherwise the org would object again and again
    if (until && isNews) undisputed.push({ ...change, until });
    else notes.push(...notingDispute(Id, objectName, version ?? { LastModifiedDate: begunAt(sync) }, disputed));
    if (change.decided && until && version) notes.push(...beginningAt(version, change));
  }
  return { undisputed, notes };
}

/**
 * Leaves out fields that the office has made read-only, those in which others' values count, and those where the technician has
 * typed the old value again, unless the org may have received another one meanwhile. Undefined if no field is left.
 */
function stillWanted(
  sync: SyncRun,
  change: Change,
  kinds: Readonly<Record<string, Kind>>,
  sent: readonly FieldValues[] = [],
): Change | undefined {
  const { objectName, edits, hidden, decided, record } = change;
  if (!edits) return change;
  const open = new Set(sync.describe(objectName).fields.flatMap(({ name, updateable }) => (updateable ? name : [])));
  const isTakenBack = (name: string, before: unknown) => {
    const values = [edits.mine, ...sent].flatMap((each) => (name in each ? String(each[name] ?? "") : []));
    return !decided && before !== null && values.every((value) => value === String(before));
  };
  const wanted = Object.entries(edits.base).filter(([name, before]) => {
    return open.has(name) && kinds[name] !== "theirs" && !isTakenBack(name, before);
  });
  if (wanted.length === 0 && Object.keys(hidden).length === 0) return undefined;
  return { ...change, edits: editsIn(Object.fromEntries(wanted), record) };
}

/**
 * After the technician has preferred their own version to the org's, the change counts as made to the org's version. They
 * aren't asked again, even if this sync breaks off.
 */
function beginningAt(version: Version, { Id, changedAt, edits, hidden }: Change): Sql[] {
  if (!edits) return [];
  const base = Object.keys(edits.base).map((name) => [name, version[name] ?? ""]);
  const fields = logged({ ...Object.fromEntries(base), ...hidden });
  return [update<string>("ClientSyncLog", fields, { Id, LastModifiedDate: changedAt })];
}

/** The org's current values of the changed fields. */
async function readVersions(sync: SyncRun, changes: readonly Change[]): Promise<Map<string, Version>> {
  const versions: Version[] = [];
  for (const [objectName, own] of groupsOf(changes, (change) => change.objectName)) {
    const seen = sync.describe(objectName).fields.map(({ name }) => name);
    const links = linksOfMachines().filter((name) => objectName === objectOf("IB") && seen.includes(name));
    const changed = own.flatMap(({ edits }) => Object.keys(edits?.base ?? {}));
    const fields = new Set(["Id", "LastModifiedDate", ...links, ...changed]);
    const ids = own.map(({ Id }) => Id);
    for (const condition of conditionsFor("Id", ids)) {
      const query = `SELECT ${[...fields]} FROM ${objectName} WHERE ${condition}`;
      versions.push(...toStoredValues(objectName, await sync.http.findAllowed<Version>(query)));
    }
  }
  return new Map(versions.map((version) => [version.Id, version]));
}

/**
 * The time up to which other people's changes are no reason to refuse this one. Undefined if the technician has to decide. If
 * the org doesn't show its version, the org itself decides.
 */
function undisputedUntil(
  sync: SyncRun,
  { edits, record, decided }: Change,
  disputed: Disputed,
  version?: Version,
): string | undefined {
  const known = String(record["LastModifiedDate"]);
  const decidedUntil = String(decided?.["LastModifiedDate"] ?? "");
  if (!version) return afterSecond(decidedUntil || known);
  const { LastModifiedDate: changed } = version;
  const isDisputed = edits ? Object.keys(disputed).length > 0 : changed > known;
  if (isDisputed && changed > decidedUntil) return undefined;
  // mostly the run's beginning, so that most changes go in one request
  return [afterSecond(changed), `${begunAt(sync).replace(" ", "T")}.000Z`].sort()[1];
}

/** The org's values of the fields that the technician has to decide about. Without edits, the dispute is about the whole record. */
function disputedIn(
  { edits, record, decided = {} }: Change,
  kinds: Readonly<Record<string, Kind>>,
  version: Version,
  sent: readonly FieldValues[] = [],
): Disputed {
  if (!edits) return {};
  const gone = sent.map((mine) => ({ base: {}, mine, isOnItsWay: true }));
  // if the old value is unknown, only the dates can tell
  const isNews = (name: string) =>
    edits.base[name] !== null || version.LastModifiedDate > String(record["LastModifiedDate"]);
  const names = contested([...gone, { base: {}, mine: decided }], edits, version, kinds).filter(isNews);
  return Object.fromEntries(withWholePlace(names, edits, version).map((name) => [name, version[name] ?? ""]));
}

/**
 * Customer, place and machine above count as one field: a mixture of two people's versions could put a machine into the place of
 * a customer whom it doesn't belong to.
 */
function withWholePlace(disputed: readonly string[], { mine }: Edit, version: Version): readonly string[] {
  const place = [...linksOfMachines(), ...["Company__c", "Account__c", "Location__c"].map(packageName)];
  if (!disputed.some((name) => place.includes(name))) return disputed;
  const changed = place.filter((name) => name in mine && !isSame(mine[name], version[name]));
  return [...new Set([...disputed, ...changed])];
}

/**
 * The fields in which the org's value would be replaced by another one. An edit is sent as it is, so these include fields for
 * which the merge takes the org's value.
 */
function contested(
  earlier: readonly Edit[],
  edit: Edit,
  version: Version,
  kinds: Readonly<Record<string, Kind>>,
): string[] {
  const { edits, disputed } = merge([...earlier, edit], version, kinds);
  const { mine } = edits.at(-1)!;
  return Object.keys(mine).filter((name) => name in disputed || mine[name] !== edit.mine[name]);
}

/** When the run began, by the org's clock and in the format of records' dates. */
function begunAt({ http, startedAt }: SyncRun): string {
  return (http.firstSentAt ?? startedAt).slice(0, 19).replace("T", " ");
}

/** The org's timestamps are only exact to the second. A new record has no date until it has been downloaded. */
function afterSecond(time: string): string {
  return new Date((Date.parse(`${time.replace(" ", "T")}Z`) || 0) + 1000).toISOString();
}
