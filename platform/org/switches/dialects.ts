import { findObject } from "#org/crm/objects";
import type { Entry, Reply } from "#org/service/envelope";

/** Another way in which an org may write the same answers. Clients understand all of them. */
export type Dialect = keyof typeof dialects;

const NOTHING = { key: null, value: null, values: null, valueMap: null };

const dialects = {
  /** Includes every possible member in each entry. */
  "says nothing as null": (entry) => ({ ...NOTHING, ...entry }),
  "says nothing with empty lists": (entry) => ({ values: [], valueMap: [], ...entry }),
  /** Names of tables and objects stay, since devices empty a table that comes without rows. */
  "leaves out empty lists": inEntries((entry) =>
    /^[A-Z_]+$/.test(entry.key ?? "") && isEmptyList(entry) ? [] : [entry],
  ),
  "names empty fields": inTexts(withEmptyFields),
  "goes through its objects backwards": ({ valueMap, ...entry }) => ({
    ...entry,
    ...(valueMap && { valueMap: backwards(valueMap) }),
  }),
  "names an object's records in two parts": inEntries(inParts),
  "names each object in an answer of its own": inEntries(listByList),
  "names objects as keys": inEntries(asKey),
  "names a single deleted record without a list": (entry) =>
    entry.key === "Sucess" && entry.values?.length === 1 ? { key: entry.key, value: entry.values[0] } : entry,
  "names records twice": ({ values, ...entry }) => ({
    ...inEntries(asParentAndChild)(entry),
    ...(values && { values: [...values, ...values.filter(isRecord).slice(0, 1)] }),
  }),
  "writes the zone of times in figures": inTexts((text) => text.replaceAll(/(:\d\d\.\d{3})Z"/g, '$1+0000"')),
  "writes True and False": (entry) => ({
    ...inTexts(withCapitals)(entry),
    ...(/^(true|false)$/.test(String(entry.value)) && {
      value: String(entry.value).replace(/^./, (letter) => letter.toUpperCase()),
    }),
  }),
  /** Affects rows, and the pages that rows contain. */
  "writes null into its configuration": inTexts(withNulls),
} satisfies Record<string, (entry: Entry) => object>;

function inEntries(tell: (entry: Entry) => Entry[]) {
  return ({ valueMap, ...entry }: Entry): Entry => ({
    ...entry,
    ...(valueMap && { valueMap: valueMap.flatMap(tell) }),
  });
}

function inTexts(tell: (text: string) => string) {
  return ({ values, ...entry }: Entry): Entry => ({ ...entry, ...(values && { values: values.map(tell) }) });
}

export const allDialects = Object.keys(dialects) as Dialect[];

/** An answer of the sync service in the chosen dialects. */
export function inDialects(reply: Reply, chosen: Dialect[]): Reply {
  return chosen.reduce((answer, dialect) => told(answer, dialects[dialect]), reply);
}

type Members = [name: string, value: unknown][];

/** The same dialects for answers without entries, such as the explorer's configuration. */
const ofMembers: { [name in Dialect]?: (members: Members) => Members } = {
  "says nothing as null": (members) => members.map(([name, value]) => [name, isNothing(value) ? null : value]),
  "leaves out empty lists": (members) => members.filter(([, value]) => !isNothing(value)),
  "goes through its objects backwards": (members) => members.reverse(),
};

export function membersInDialects(answer: unknown, chosen: Dialect[]): unknown {
  if (Array.isArray(answer)) return answer.map((each) => membersInDialects(each, chosen));
  if (typeof answer !== "object" || !answer) return answer;
  const members: Members = Object.entries(answer).map(([name, value]) => [name, membersInDialects(value, chosen)]);
  return Object.fromEntries(chosen.reduce((told, dialect) => ofMembers[dialect]?.(told) ?? told, members));
}

function isNothing(value: unknown): boolean {
  return value === "" || value === null || (Array.isArray(value) && value.length === 0);
}

function told<T extends Entry | Reply>(part: T, tell: (entry: Entry) => object): T {
  const inner = {
    ...part,
    ...(part.valueMap && { valueMap: part.valueMap.map((entry) => told(entry, tell)) }),
    ...("lstInternal_Response" in part && {
      lstInternal_Response: part.lstInternal_Response?.map((reply) => told(reply, tell)),
    }),
  };
  return tell(inner as Entry) as T;
}

function isEmptyList({ value, values, valueMap, lstInternal_Response: inner }: Entry): boolean {
  return values?.length === 0 && !value && !valueMap?.length && !inner;
}

/** Reverses the entries. Those without a key are known by their place, and stay there; the number of the job log stays last. */
function backwards(entries: Entry[]): Entry[] {
  const isMovable = ({ key }: Entry) => key && key !== "KLOR_LOG_ID";
  const moved = entries.filter(isMovable);
  return entries.map((entry) => (isMovable(entry) ? moved.pop()! : entry));
}

function inParts(entry: Entry): Entry[] {
  const fields = entry.key === "Object_Name" ? entry.valueMap?.find(({ key }) => key === "Fields") : undefined;
  const ids: object[] = typeof fields?.value === "string" ? JSON.parse(fields.value) : [];
  const half = Math.ceil(ids.length / 2);
  if (ids.length < 2) return [entry];
  return [ids.slice(0, half), ids.slice(half)].map((part) => ({
    ...entry,
    valueMap: entry.valueMap!.map((each) => (each === fields ? { ...each, value: JSON.stringify(part) } : each)),
  }));
}

function listByList(entry: Entry): Entry[] {
  const isDivided = ["ERROR", "CONFLICT", "DELETE", "SAFE_TO_DELETE", "PRICE"].includes(entry.key ?? "");
  return isDivided && entry.valueMap ? entry.valueMap.map((list) => ({ ...entry, valueMap: [list] })) : [entry];
}

/** Uses the object's name as the key. Everything but the list of fields moves into a second entry. */
function asKey(entry: Entry): Entry[] {
  const fields = entry.key === "Object_Name" ? entry.valueMap?.find(({ key }) => key === "Fields") : undefined;
  if (!fields) return [entry];
  const [key, others] = [String(entry.value), entry.valueMap!.filter((each) => each !== fields)];
  return [{ key, value: fields.value }, ...(others.length > 0 ? [{ key, valueMap: others }] : [])];
}

/** Lists new orders twice: as parents and as children. */
function asParentAndChild(entry: Entry): Entry[] {
  return entry.key === "Parent_Object" ? [entry, { ...entry, key: "Child_Object" }] : [entry];
}

/** Tells records and their ids from rows of the configuration. */
function isRecord(text: string): boolean {
  return /^(\{"attributes"|\w{18}$)/.test(text);
}

function withNulls(text: string): string {
  if (!text.startsWith("{") || text.startsWith('{"attributes"')) return text;
  const asNull = (_: string, value: unknown): unknown => {
    const isPage = typeof value === "string" && value.startsWith('{"');
    return isPage ? JSON.stringify(JSON.parse(value, asNull)) : isNothing(value) ? null : value;
  };
  return JSON.stringify(JSON.parse(text, asNull));
}

/** Writes "True" and "False" in rows of the configuration, whose values are all texts. Records have real booleans. */
function withCapitals(text: string): string {
  return text.startsWith('{"attributes"')
    ? text
    : text.replace(/:"[tf](?=(rue|alse)")/g, (start) => start.toUpperCase());
}

function withEmptyFields(text: string): string {
  if (!text.startsWith('{"attributes"')) return text;
  const record = JSON.parse(text);
  const { fields } = findObject(record.attributes.type)!;
  return JSON.stringify({ ...record, ...Object.fromEntries(fields.map(({ name }) => [name, record[name] ?? null])) });
}
