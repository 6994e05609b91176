import type { SyncRecord } from "./described-records.ts";

/** By record type ("master", "detail", "attachment") and id. */
export type Tier = Record<string, Record<string, SyncRecord>>;

export interface ChangeOrder {
  records: Record<string, SyncRecord>;
  parents: Record<string, string | undefined>;
  types: Record<string, string>;
}

/**
 * Arranges records so that a parent goes to the server before its children, or with them: a header and its lines share a tier,
 * and a parent is always sent in the tier of its child.
 */
export function inTiers({ records, parents, types }: ChangeOrder): Tier[] {
  const allTypes = [...new Set(Object.values(types))];
  const tiers: Tier[] = [];
  for (const [id, record] of Object.entries(records)) {
    const depth = depthOf(id, records, parents);
    const tier: Tier = tiers[depth] ?? Object.fromEntries(allTypes.map((type) => [type, {}]));
    tiers[depth] = tier;
    const parent = parents[id];
    for (const type of allTypes) {
      const group = tier[type]!;
      if (types[id] === type) group[id] = record;
      else if (type === "master" && parent && records[parent]) group[parent] = records[parent];
    }
  }
  return tiers.filter(Boolean);
}

/** Counts the parents above a record that are sent, too, and have a parent themselves. References may form a circle. */
function depthOf(id: string, records: ChangeOrder["records"], parents: ChangeOrder["parents"]): number {
  const passed = new Set([id]);
  let depth = 0;
  for (let next = parents[id]; next && !passed.has(next); next = parents[next]) {
    if (!records[next]?.["Id"] || !parents[next]) break;
    passed.add(next);
    depth++;
  }
  return depth;
}
