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
  return (typeof value === "object" && value ? asMeant(value) : {}) as Stored[Type];
}

/** Reads the templates that say what machines should consist of: those with these ids, or all. */
export async function readTemplates(ids?: string[]): Promise<ProductTemplate[]> {
  const query = selectFrom("Configuration", { Type: "template", ...(ids && { Key: ids.map(wholeId) }) });
  const rows = await readOrRetry<{ Value: string }>({ query });
  return rows.map(({ Value }) => asMeant(KLOR.toObject<ProductTemplate>(Value)));
}

/** Settings that are lists, besides those whose names end with "Fields". The saved state also has "filters", as an object. */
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

/**
 * The org may send null for settings that the office never made. Such members are left out here, so that readers needn't handle
 * null as well.
 */
function asMeant<Value>(value: Value): Value {
  return JSON.parse(JSON.stringify(value), (name, member) => {
    if (member === null) return undefined;
    if (Array.isArray(member)) return member.filter(() => true); // closes the gaps where null was
    const isList = name.endsWith("Fields") || LISTS.includes(name);
    return isList && typeof member !== "object" ? [] : (MEANT[name]?.(member) ?? member);
  });
}
