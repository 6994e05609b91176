import type { Pair } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";

const NAMESPACE = `${$EXPR.getOrgNamespace()}__`;

/** The fields of a record, as the page passes them. Values of other fields are kept separately and don't reach the page. */
export class Fields {
  readonly #byName = new Map<string, Pair>();
  /** Values of fields that the office hides from technicians: a hidden discount still counts. */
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

  /** Sets the value and also the text that is shown for it. */
  show(name: string, value: unknown): void {
    const pair = this.find(name);
    if (pair) Object.assign(pair, { value, value1: value });
  }

  /** Does the same, but adds the field if the page doesn't have it. */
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

/** Returns a field's name in the org, where the package's fields start with its namespace. */
export const getFieldAPI = remembered((name) => (name.endsWith("__c") ? NAMESPACE + name : name));

const ownName = remembered((name) => (name.startsWith(NAMESPACE) ? name.slice(NAMESPACE.length) : name));

/** Returns the same record with the package's own field names, whatever its namespace in this org. */
export function withoutNamespace<Row extends object>(row: Row): Own<Row> {
  const own: Record<string, unknown> = {};
  for (const name in row) own[ownName(name)] = row[name];
  return own as Own<Row>;
}

export type Own<Row> = { [Name in keyof Row as Name extends `ZAVAZ__${infer Short}` ? Short : Name]: Row[Name] };

/** Remembers translated names, since the same few are needed thousands of times. */
function remembered(translate: (name: string) => string): (name: string) => string {
  const known = new Map<string, string>();
  return (name) => {
    if (!known.has(name)) known.set(name, translate(name));
    return known.get(name)!;
  };
}
