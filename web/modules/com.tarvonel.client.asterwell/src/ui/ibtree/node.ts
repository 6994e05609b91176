import { isTrue, packageName } from "#lib/utils";
import type { NodeType, StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";

/** A node of the tree, as all screens know it. */
export interface IBNode {
  id: string;
  /** The same as `id`. */
  recordId: string;
  /** The record's name. */
  text: string;
  nodeType: NodeType;
  /** Nothing at the top of the tree. */
  parentId?: string;
  children: IBNode[];
  /** The machine has parts that nobody has read yet: they come when it is opened. */
  hasUnreadParts?: boolean;
  /** Of a machine: another one has taken its place. */
  isSwapped?: boolean;
  serialNo?: string;
  /** The address of the product's own picture. */
  picture?: string;
}

const NAMELESS: Record<NodeType, string> = { ACCOUNT: "(Acc)", LOCATION: "(Loc)", SUBLOCATION: "(Sub)", IB: "(IB)" };

/** A node to be put into the tree. */
export function nodeOf(record: StoredRecord, nodeType: NodeType): IBNode {
  const { Id, Name, hasChild } = record;
  const text = textOf(Id, Name, nodeType);
  const node = { id: Id, recordId: Id, text, nodeType, children: [], hasUnreadParts: Boolean(hasChild) };
  if (nodeType !== "IB") return node;
  const serialNo = String(record[packageName("Serial_Lot_Number__c")] ?? "");
  return { ...node, serialNo, isSwapped: isTrue(record[packageName("IsSwapped__c")]) };
}

/** Also a record without a name can be seen. */
export function textOf(id: string, name: unknown, nodeType: NodeType): string {
  return name ? String(name) : `${NAMELESS[nodeType]} ${id}`;
}
