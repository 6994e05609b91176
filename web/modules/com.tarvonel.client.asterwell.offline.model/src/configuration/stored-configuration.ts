import { isTrue, KLOR } from "#lib/utils";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { wholeId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/whole-id";
import type { ProductTemplate, SavedState } from "../requests.ts";
import type { ExplorerConfiguration } from "./explorer-configuration.ts";

interface Stored {
  /** The office's settings. */
  user: ExplorerConfiguration;
  /** How the technician left the screen. */
  state: SavedState;
}

/** Returns an empty object if nothing was ever stored. */
export async function readConfiguration<Type extends keyof Stored>(Type: Type): Promise<Stored[Type]> {
  const [row] = await readOrRetry<{ Value: string | null }>({ query: selectFrom("Configuration", { Type }) });
  const value = row?.Value ? KLOR.toObject<unknown>(row.Value) : undefined;
  const read = Type === "user" ? asMeant : withoutNull; // other modules keep members of their own in the state
  return (typeof value === "object" && value ? read(value) : {}) as Stored[Type];
}

/** Reads the templates that say what machines should consist of: those with these ids, or all. */
export async function readTemplates(ids?: string[]): Promise<ProductTemplate[]> {
  const query = selectFrom("Configuration", { Type: "template", ...(ids && { Key: ids.map(wholeId) }) });
  const rows = await readOrRetry<{ Value: string }>({ query });
  return rows.map(({ Value }) => asMeant(KLOR.toObject<ProductTemplate>(Value)));
}

/** Settings that are lists, besides those whose names end with "Fields". */
const LISTS = [
  "actions",
  "children",
  "customUrls",
  "dataValidationRules",
  "filters",
  "lstExpressions",
  "mappings",
  "search",
  "searches",
  "searchfields",
  "urlParameters",
];

/** Members that some orgs send as text. */
const MEANT: Record<string, (written: unknown) => unknown> = { priority: Number, required: isTrue, isHidden: isTrue };

function asMeant<Value>(value: Value): Value {
  return withoutNull(value, (name, member) => {
    const isList = name.endsWith("Fields") || LISTS.includes(name);
    return isList && !Array.isArray(member) ? [] : (MEANT[name]?.(member) ?? member);
  });
}

/**
 * The org may send null for settings that the office never made. Such members are left out here, so that readers needn't handle
 * null as well.
 */
function withoutNull<Value>(value: Value, meaning = (_name: string, member: unknown) => member): Value {
  return JSON.parse(JSON.stringify(value), (name, member) => {
    if (member === null) return undefined;
    return meaning(name, Array.isArray(member) ? member.filter(() => true) : member); // closes the gaps where null was
  });
}
