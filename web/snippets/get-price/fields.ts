import type { Pair } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";

const NAMESPACE = `${$EXPR.getOrgNamespace()}__`;

/** The fields of a record, as the page hands them over. Values of other fields are kept beside them, and don't reach the page. */
export class Fields {
  readonly #byName = new Map<string, Pair>();
  /** Values of fields that the office hides from technicians: a discount counts all the same. */
  readonly #hidden = new Map<string, unknown>();

  constructor(readonly pairs: Pair[]) {
    for (const pair of pairs) if (!this.#byName.has(pair.key)) this.#byName.set(pair.key, pair);
  }

  find(name: string): Pair | undefined {
    return this.#byName.get(getFieldAPI(name));
  }

  get(name: string): unknown {
    const pair = this.find(name);
    return pair ? pair.value : this.#hidden.get(name);
  }

  set(name: string, value: unknown): void {
    const pair = this.find(name);
    if (pair) pair.value = value;
    else this.#hidden.set(name, value);
  }

  /** Also replaces the text that is shown. */
  show(name: string, value: unknown): void {
    const pair = this.find(name);
    if (pair) Object.assign(pair, { value, value1: value });
  }

  /** Adds the field where the page doesn't hold it. */
  put(name: string, value: unknown): void {
    if (!this.find(name)) this.add(name, {});
    this.show(name, value);
  }

  add(name: string, values: Omit<Pair, "key">): Pair {
    const pair = { key: getFieldAPI(name), ...values };
    this.pairs.push(pair);
    this.#byName.set(pair.key, pair);
    return pair;
  }

  isSet(name: string): boolean {
    const value = this.get(name);
    return value !== undefined && value !== "false" && Number(value) !== 0;
  }
}

/** The name by which the org knows a field: those of its package have its namespace in front. */
export const getFieldAPI = remembered((name) => (name.endsWith("__c") ? NAMESPACE + name : name));

const ownName = remembered((name) => (name.startsWith(NAMESPACE) ? name.slice(NAMESPACE.length) : name));

/** The same record by the package's own names, whatever namespace it has in this org. */
export function withoutNamespace<Row extends object>(row: Row): Own<Row> {
  const own: Record<string, unknown> = {};
  for (const name in row) own[ownName(name)] = row[name];
  return own as Own<Row>;
}

export type Own<Row> = { [Name in keyof Row as Name extends `ZAVAZ__${infer Short}` ? Short : Name]: Row[Name] };

/** The same few names are asked for thousands of times. */
function remembered(translate: (name: string) => string): (name: string) => string {
  const known = new Map<string, string>();
  return (name) => {
    if (!known.has(name)) known.set(name, translate(name));
    return known.get(name)!;
  };
}
