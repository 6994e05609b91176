import type {
  PricingDefinition,
  PricingEntries,
} from "#modules/com.tarvonel.client.offline.dpx.app.utils/src/pricingdefinition";
import { type Own, withoutNamespace } from "./fields.ts";
import { texts } from "./texts.ts";

type Key = keyof PricingEntries;
type KeyOf<Shape> = { [Name in Key]: PricingEntries[Name] extends Shape ? Name : never }[Key];

/** `RowOf<"CONTRACT_DEFINITION">` is a contract. */
export type RowOf<Name extends Key> = PricingEntries[Name] extends infer Entry
  ? Entry extends { data: (infer Row)[] } | { valueMap: { record: infer Row }[] }
    ? Own<Row>
    : never
  : never;

interface Entry {
  data?: object[];
  valueMap?: unknown[];
  value?: string;
  numberFields?: string[];
}

interface LineRows {
  values?: string | string[];
  record: object;
}

/** All the data that prices are based on, by key. Rows have the package's own field names, without its namespace. */
export class Definition {
  readonly #entries: Map<string, Entry>;
  readonly #rows = new Map<string, object[]>();
  readonly #rowsOfLines = new Map<string, Map<unknown, object[]>>();
  #products?: Map<unknown, RowOf<"PRODUCT_DEFINITION">>;
  readonly #texts: Record<string, string | undefined>;
  readonly #settings: Record<string, string | undefined>;

  constructor(entries: PricingDefinition) {
    this.#entries = new Map(entries.toReversed().map((entry) => [entry.key, entry]));
    this.#texts = { ...texts, ...this.#byKey("TAGS") };
    this.#settings = this.#byKey("SETTINGS");
  }

  /** Returns nothing if the definition lacks the key. */
  rows<Name extends KeyOf<{ data: unknown[] }>>(key: Name): RowOf<Name>[] | undefined {
    const entry = this.#entries.get(key);
    if (entry && !this.#rows.has(key)) this.#rows.set(key, (entry.data ?? []).map(withoutNamespace));
    return this.#rows.get(key) as RowOf<Name>[] | undefined;
  }

  /** Returns rows that apply only to certain lines. */
  rowsOfLine<Name extends KeyOf<{ valueMap: { record: unknown }[] }>>(key: Name, lineId: unknown): RowOf<Name>[] {
    if (!this.#rowsOfLines.has(key)) this.#rowsOfLines.set(key, this.#groupByLine(key));
    return (this.#rowsOfLines.get(key)!.get(lineId) ?? []) as RowOf<Name>[];
  }

  pairs<Name extends KeyOf<{ valueMap: { key: unknown }[] }>>(key: Name): PricingEntries[Name]["valueMap"] {
    return (this.#entries.get(key)?.valueMap ?? []) as PricingEntries[Name]["valueMap"];
  }

  value(key: string): string | undefined {
    return this.#entries.get(key)?.value;
  }

  /**
   * The id of the line with the only serviced product that is covered. Missing if the whole work order is covered, or
   * nothing at all.
   */
  get onlyCoveredProduct(): string | undefined {
    return this.value("CONTRACT_DEFINITION") || this.value("WARRANTYDEFINITION");
  }

  /** The work order as it is stored, by full field name. */
  get workOrder(): Record<string, unknown> | undefined {
    return this.#entries.get("WORKORDER_DATA")?.data?.[0] as Record<string, unknown> | undefined;
  }

  /** The full names of the work order's number fields. */
  get numberFields(): string[] {
    return this.#entries.get("WORKORDER_DATA")?.numberFields ?? [];
  }

  product(id: unknown): RowOf<"PRODUCT_DEFINITION"> | undefined {
    this.#products ??= new Map(this.rows("PRODUCT_DEFINITION")?.map((product) => [product.Id, product]));
    return this.#products.get(id);
  }

  text(tag: string): string {
    return this.#texts[tag] ?? "";
  }

  setting(id: string): string | undefined {
    return this.#settings[id];
  }

  #byKey<Name extends "TAGS" | "SETTINGS">(name: Name) {
    return Object.fromEntries(this.pairs(name).map(({ key, value }) => [key, value]));
  }

  #groupByLine(key: string): Map<unknown, object[]> {
    const groups = new Map<unknown, object[]>();
    for (const { values = [], record } of [this.#entries.get(key)?.valueMap ?? []].flat() as LineRows[]) {
      const row = withoutNamespace(record);
      for (const lineId of [values].flat()) {
        // a contract may have thousands of prices, for hundreds of lines
        const rows = groups.get(lineId);
        if (rows) rows.push(row);
        else groups.set(lineId, [row]);
      }
    }
    return groups;
  }
}
