/*
 * Sends the installed base in two phases, sites and then products, and keeps the position in the
 * messages rather than in the run. LEVEL carries the phase and offset within a phase, and
 * LAST_INDEX "1" without LEVEL moves on to the products. The run holds only the two times that
 * beginExplorer sets at the first page of sites, and isChanged filters both phases by them. The
 * attribute events use beginExplorer and isChanged as well.
 */
import type { Crm } from "#org/crm/crm";
import type { CrmRecord } from "#org/crm/records";
import { now, readMoment, syncTime } from "#org/crm/times";
import { deletedAmong } from "#org/service/changes";
import { leavesServer, recordsByCriteria } from "#org/service/device-records";
import { type Entry, textOf } from "#org/service/envelope";
import type { Run } from "#org/service/runs";
import type { Call, SyncEvent } from "#org/service/sync-event";

const SITE = "ZAVAZ__Site__c";
const PRODUCT = "ZAVAZ__Installed_Product__c";
const REFERENCES = ["Company", "Product", "Site", "Top_Level"].map((name) => `ZAVAZ__${name}__c`);

/** The installed base for the explorer: first the customers' sites, then the products installed there. */
export const explorerData: SyncEvent = (call) => {
  const { request, run, state } = call;
  const index = textOf(request.valueMap, "LAST_INDEX");
  // "products 40" goes on with the products at offset 40. Without LEVEL, a phase starts at 0:
  // products if LAST_INDEX is "1", otherwise places.
  const [phase = index === "1" ? "products" : "places", start = "0"] =
    textOf(request.valueMap, "LEVEL")?.split(" ") ?? [];
  if (phase === "places" && start === "0") beginExplorer(run, request.valueMap);

  const places = placesOf(call);
  // The products are looked up at all places, not just the changed ones, since a product can
  // change while its site doesn't.
  const records = (phase === "places" ? places : productsAt(places, call)).filter((each) => isChanged(each, run));
  const end = Number(start) + state.switches.pageSize;
  const page = records.slice(Number(start), end);
  const list: Entry =
    phase === "places"
      ? { key: SITE, values: page.map(({ Id }) => Id) }
      : { key: PRODUCT, value: JSON.stringify(page.map(withReferences)) };
  if (end < records.length) {
    return { valueMap: [list, ...positionOf("true", "0"), { key: "LEVEL", value: `${phase} ${end}` }] };
  }
  // The time comes from the start of the run, so that changes made during the download are asked
  // for next time. It goes out only with the last page of products.
  const time = { key: "GEARLENS_LAST_SYNC", value: run.explorerTime ?? syncTime(now()) };
  return { valueMap: [list, ...positionOf("false", "1"), ...(phase === "products" ? [time] : [])] };
};

/** Records of the installed base that were deleted by others. */
export const deletedExplorerData: SyncEvent = (call) => {
  // The time comes from this request and not from the run, so this event doesn't need
  // beginExplorer.
  const since = readMoment(textOf(call.request.valueMap, "GEARLENS_LAST_SYNC") ?? "");
  const objects = [PRODUCT, SITE, "ZAVAZ__Sub_Location__c", "Account", "Product2"];
  const lists = objects.flatMap((key) => {
    const deleted = deletedAmong([key], since, call.crm).map(({ Id }) => ({ Id }));
    return deleted.length > 0 ? { key, value: JSON.stringify(deleted) } : [];
  });
  return { valueMap: [...lists, ...positionOf("false", "1")] };
};

/** Notes the time since which an explorer's run asks for changes: its later requests don't repeat it. */
export function beginExplorer(run: Run, entries: Entry[] | undefined): void {
  run.explorerSince = readMoment(textOf(entries, "GEARLENS_LAST_SYNC") ?? "");
  run.explorerTime = syncTime(now());
}

export function isChanged({ LastModifiedDate }: CrmRecord, { explorerSince = "" }: Run): boolean {
  // Compares times as text, so both need the same format. A record changed at exactly that time
  // counts as changed.
  return String(LastModifiedDate) >= explorerSince;
}

function placesOf(call: Call): CrmRecord[] {
  const accounts = recordsByCriteria("Account", call).map(({ Id }) => Id);
  return call.crm.whereAny(SITE, "ZAVAZ__Account__c", accounts).filter(leavesServer);
}

/** Returns whole machines, even if one of their parts is installed somewhere else. */
function productsAt(places: CrmRecord[], { crm }: { crm: Crm }): CrmRecord[] {
  const placeIds = places.map(({ Id }) => Id);
  const there = crm.whereAny(PRODUCT, "ZAVAZ__Site__c", placeIds);
  // A part leads to its machine, and a product without a top level stands for itself. If part P is
  // here but its machine T is elsewhere, tops holds T, and the next line returns T with all its
  // parts, P included. The set keeps a machine with several parts here from coming more than once.
  const tops = [...new Set(there.map((each) => String(each["ZAVAZ__Top_Level__c"] ?? each.Id)))];
  const trees = [...tops.flatMap((id) => crm.find(id) ?? []), ...crm.whereAny(PRODUCT, "ZAVAZ__Top_Level__c", tops)];
  return trees.filter(leavesServer);
}

function withReferences(product: CrmRecord) {
  // JSON leaves out undefined values, so null keeps the key of an empty reference in the text.
  return { Id: product.Id, ...Object.fromEntries(REFERENCES.map((name) => [name, product[name] ?? null])) };
}

function positionOf(callBack: string, index: string): Entry[] {
  return [
    { key: "CALL_BACK", value: callBack },
    { key: "LAST_INDEX", value: index },
  ];
}
