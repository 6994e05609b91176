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

const asList = (written: unknown) => (Array.isArray(written) ? written : []);
const LISTS = [
  "actions",
  "dataValidationRules",
  "searches",
  "searchfields",
  "lstExpressions",
  "mappings",
  "customUrls",
];

/** Members that some orgs send as text. */
const MEANT: Record<string, (written: unknown) => unknown> = {
  priority: Number,
  required: isTrue,
  isHidden: isTrue,
  ...Object.fromEntries(LISTS.map((name) => [name, asList])),
};

/**
 * The org may send null for settings that the office never made. Such members are left out here, so that readers needn't handle
 * null as well.
 */
function asMeant<Value>(value: Value): Value {
  const meaning = (name: string, member: unknown) => MEANT[name]?.(member) ?? member;
  return JSON.parse(JSON.stringify(value), (name, member) => (member === null ? undefined : meaning(name, member)));
}
