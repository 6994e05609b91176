import { isTrue, KLOR } from "#lib/utils";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { wholeId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/whole-id";
import type { ProductTemplate, SavedState } from "../requests.ts";
import type { ExplorerConfiguration } from "./explorer-configuration.ts";

interface Stored {
  /** What the office has set up. */
  user: ExplorerConfiguration;
  /** What the technician has left of the screen. */
  state: SavedState;
}

/** What was never stored is an empty object. */
export async function readConfiguration<Type extends keyof Stored>(Type: Type): Promise<Stored[Type]> {
  const [row] = await readOrRetry<{ Value: string | null }>({ query: selectFrom("Configuration", { Type }) });
  const value = row?.Value ? KLOR.toObject<unknown>(row.Value) : undefined;
  return (typeof value === "object" && value ? asMeant(value) : {}) as Stored[Type];
}

/** What machines are made of by plan: the templates with these ids, or all. */
export async function readTemplates(ids?: string[]): Promise<ProductTemplate[]> {
  const query = selectFrom("Configuration", { Type: "template", ...(ids && { Key: ids.map(wholeId) }) });
  const rows = await readOrRetry<{ Value: string }>({ query });
  return rows.map(({ Value }) => asMeant(KLOR.toObject<ProductTemplate>(Value)));
}

/** Members that orgs also write as texts, as they do with all of the device's other configuration. */
const MEANT: Record<string, (written: unknown) => unknown> = { priority: Number, required: isTrue, isHidden: isTrue };

/** What the office has never set up, the org may write as null. Here it is missing, and whoever reads it has one case less. */
function asMeant<Value>(value: Value): Value {
  const meaning = (name: string, member: unknown) => MEANT[name]?.(member) ?? member;
  return JSON.parse(JSON.stringify(value), (name, member) => (member === null ? undefined : meaning(name, member)));
}
