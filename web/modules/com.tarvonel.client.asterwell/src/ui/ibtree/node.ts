import { isTrue, packageName } from "#lib/utils";
import type { NodeType, StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";

/** A node of the tree, as all screens use it. */
export interface IBNode {
  id: string;
  /** The same as `id`. */
  recordId: string;
  /** The record's name. */
  text: string;
  nodeType: NodeType;
  /** Undefined at the top of the tree. */
  parentId?: string;
  children: IBNode[];
  /** The machine has parts that haven't been read yet. They are read when it is opened. */
  hasUnreadParts?: boolean;
  /** Another machine has replaced this one. */
  isSwapped?: boolean;
  serialNo?: string;
  /** The address of the product's own picture. */
  picture?: string;
}

const NAMELESS: Record<NodeType, string> = { ACCOUNT: "(Acc)", LOCATION: "(Loc)", SUBLOCATION: "(Sub)", IB: "(IB)" };

/** Makes a node for the tree. */
export function nodeOf(record: StoredRecord, nodeType: NodeType): IBNode {
  const { Id, Name, hasChild } = record;
  const text = textOf(Id, Name, nodeType);
  const node = { id: Id, recordId: Id, text, nodeType, children: [], hasUnreadParts: Boolean(hasChild) };
  if (nodeType !== "IB") return node;
  const serialNo = String(record[packageName("Serial_Lot_Number__c")] ?? "");
  return { ...node, serialNo, isSwapped: isTrue(record[packageName("IsSwapped__c")]) };
}

/** Gives records without a name a text as well, so that they can be seen. */
export function textOf(id: string, name: unknown, nodeType: NodeType): string {
  return name ? String(name) : `${NAMELESS[nodeType]} ${id}`;
}
