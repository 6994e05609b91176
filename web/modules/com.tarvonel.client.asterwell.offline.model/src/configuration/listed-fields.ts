/** The fields that the office lists for a record's page, and which of them it requires. */

import type { RequiredFields } from "../edits/complete-records.ts";
import { type NodeType, objectOf } from "../records.ts";
import type { ExplorerConfiguration, PriorityField } from "./explorer-configuration.ts";

/** For each kind of record, the lists to try: the first with any fields counts. */
const LISTS = {
  ACCOUNT: ["accPriorityFields"],
  LOCATION: ["locPriorityFields"],
  SUBLOCATION: ["slocPriorityFields", "locPriorityFields"],
  IB: ["ibPriorityFields"],
} as const;

export function listedFields(configuration: ExplorerConfiguration, objectName: string): PriorityField[] {
  const nodeType = (Object.keys(LISTS) as NodeType[]).find((each) => objectOf(each) === objectName);
  const lists: (PriorityField[] | undefined)[] = nodeType ? LISTS[nodeType].map((name) => configuration[name]) : [];
  return lists.find((list) => list?.length) ?? [];
}

export function requiredFields(configuration: ExplorerConfiguration, objectName: string): RequiredFields {
  const listed = listedFields(configuration, objectName);
  return Object.fromEntries(listed.map(({ name, required }) => [name, Boolean(required)]));
}
