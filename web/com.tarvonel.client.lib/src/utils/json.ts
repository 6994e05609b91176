import { KLOR } from "#lib/utils/klor";

declare module "#lib/utils/klor" {
  interface Klor {
    toJSON: typeof toJSON;
    toObject: typeof toObject;
    cloneObject: typeof cloneObject;
    prettyPrint: typeof prettyPrint;
    dump(value: unknown): void;
  }
}

/** The JSON text of a value; null for null, nothing, false, 0 and the empty text. */
export function toJSON(value: unknown): string | null {
  return value ? JSON.stringify(value) : null;
}

/** The data that a JSON text holds. Whatever isn't one comes back as it is; numbers and single words stay texts. */
export function toObject<T = unknown>(value: unknown): T {
  if (typeof value !== "string" || !/^\s*"|['{[]/.test(value)) return value as T;
  try {
    return JSON.parse(value) as T;
  } catch {
    KLOR.getLoggingService().getLogger().error("KLOR.toObject() failed!");
    return value as T;
  }
}

function cloneObject<T>(value: T): T {
  return toObject<T>(toJSON(value));
}

/** A text of many lines, for people who look for a fault. */
function prettyPrint(value: unknown, depth = 0): string {
  const indent = (level: number) => "    ".repeat(Math.max(level - 1, 0));
  const inner = indent(depth + 1);
  if (Array.isArray(value)) {
    const items = value.map((item, index) => `${inner}${index}. ${prettyPrint(item, depth + 1)}`);
    return `[\n${items.join(",\n")}${items.length > 0 ? "\n" : ""}${indent(depth)}]`;
  }
  if (typeof value === "object" && value) {
    const members = Object.entries(value).map(
      ([key, member]) => `${inner}${key}: ${prettyPrint(member, depth + 1)},\n`,
    );
    return `{\n${members.join("")}${indent(depth)}}`;
  }
  return String(value);
}

Object.assign(KLOR, {
  toJSON,
  toObject,
  cloneObject,
  prettyPrint,
  dump: (value: unknown) => console.log(prettyPrint(value)),
});
