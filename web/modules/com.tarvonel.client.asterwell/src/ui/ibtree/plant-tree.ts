import { KLOR, packageName } from "#lib/utils";
import type { NodeType, StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { TreeRecords, Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { type IBNode, nodeOf } from "./node.ts";
import type { ProductPictures } from "./product-pictures.ts";

/** The fields that say where a record belongs, and the kind of node they refer to. The first field with a value counts. */
const PARENTS: Record<Exclude<NodeType, "ACCOUNT">, [field: string, nodeType: NodeType][]> = {
  LOCATION: [
    ["Parent__c", "LOCATION"],
    ["Account__c", "ACCOUNT"],
  ],
  SUBLOCATION: [
    ["Parent__c", "SUBLOCATION"],
    ["Location__c", "LOCATION"],
  ],
  IB: [
    ["Parent__c", "IB"],
    ["Sub_Location__c", "SUBLOCATION"],
    ["Site__c", "LOCATION"],
    ["Company__c", "ACCOUNT"],
  ],
};

/** Sorts places as people look for them: "Hall 9" comes before "Hall 10". */
const alphabet = new Intl.Collator(undefined, { numeric: true });

/**
 * Puts each record below the one that it belongs to, places before machines. Records that belong directly to a customer are at
 * the top. So are those that would otherwise be nowhere, because their place belongs to nobody, was deleted by the office, or
 * is part of itself.
 */
export function plantTree(
  { accounts, locations, sublocations, ibs }: TreeRecords,
  pictures?: ProductPictures,
): IBNode[] {
  const nodes = new Map<string, IBNode>();
  const grow = (nodeType: NodeType, records: StoredRecord[]) =>
    records.map((record) => {
      const node = nodeOf(record, nodeType);
      if (nodeType === "IB") node.picture = pictures?.find(record);
      nodes.set(`${nodeType} ${node.id}`, node);
      return [record, node] as const;
    });
  const customers = grow("ACCOUNT", accounts);
  const parents = new Map<IBNode, IBNode>();
  const standsIn = (node: IBNode | undefined, other: IBNode) => {
    while (node && node !== other) node = parents.get(node);
    return node === other;
  };
  const placed = [
    ...grow("LOCATION", inAlphabet(locations)),
    ...grow("SUBLOCATION", inAlphabet(sublocations)),
    ...grow("IB", ibs),
  ];
  for (const [record, node] of placed) {
    const places = placesOf(record, node.nodeType).map((place) => place.join(" "));
    // a part whose machine the office has deleted is shown where that machine was
    const place = places.find((name) => nodes.has(name) && !standsIn(nodes.get(name), node)) ?? "nowhere";
    if (place !== places[0]) {
      warn(`Tree structure invalid: Location ${node.id} parent ${places[0] ?? "nothing"} not found`);
    }
    const parent = nodes.get(place) ?? customers[0]?.[1];
    if (!parent) continue;
    parents.set(node, parent);
    parent.children.push(node);
  }
  return customers.flatMap(([, { children }]) => children);
}

/** Sorts by name, since the device has places in the order in which syncs stored them. */
function inAlphabet(places: StoredRecord[]): StoredRecord[] {
  return places.toSorted((a, b) => alphabet.compare(String(a["Name"] ?? ""), String(b["Name"] ?? "")));
}

/** Where a record's fields say it belongs. */
export function parentOf(record: Values, nodeType: NodeType): [nodeType: NodeType, id: string] | undefined {
  return placesOf(record, nodeType)[0];
}

/** All places that a record's fields name, the closest first. */
function placesOf(record: Values, nodeType: NodeType): [nodeType: NodeType, id: string][] {
  if (nodeType === "ACCOUNT") return [];
  return PARENTS[nodeType]
    .map(([field, type]): [NodeType, string] => [type, String(record[packageName(field)] ?? "")])
    .filter(([, id]) => id);
}

/** Whether a change to this field may move a record in the tree. */
export function isPlace(field: string): boolean {
  return Object.values(PARENTS).some((fields) => fields.some(([name]) => packageName(name) === field));
}

function warn(message: string): void {
  KLOR.getLoggingService().getLogger("IBTREE").warn(message);
}
