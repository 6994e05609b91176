import { packageName } from "#lib/utils";
import { ancestorsOf, familyOf } from "./family.ts";
import { objectOf } from "./records.ts";
import type { Edit } from "./utils/sync-data.ts";

/** What a machine's parts have in common with it. */
const PLACE = ["Site__c", "Sub_Location__c"];

/** An edit, with what follows from it for a machine: its parts go where it goes, and all know which one is the topmost. */
export async function withParts(edit: Edit): Promise<Edit[]> {
  if (edit.objectName !== objectOf("IB")) return [edit];
  const { Id, ...changed } = edit.values;
  const place = Object.entries(changed).filter(([name]) => PLACE.map(packageName).includes(name));
  const [parent, top] = [packageName("Parent__c"), packageName("Top_Level__c")];
  const isElsewhere = parent in changed;
  if (place.length === 0 && !isElsewhere) return [edit];
  const topmost = changed[parent] ? (await ancestorsOf(String(changed[parent]))).at(-1)?.ids : "";
  const [, ...parts] = await familyOf({ Id, nodeType: "IB" });
  return [
    { ...edit, values: { ...edit.values, ...(isElsewhere && { [top]: topmost }) } },
    ...parts.map((part) => ({
      objectName: objectOf("IB"),
      operation: "update" as const,
      values: { ...Object.fromEntries(place), ...(isElsewhere && { [top]: topmost || Id }), Id: part.Id },
    })),
  ];
}
