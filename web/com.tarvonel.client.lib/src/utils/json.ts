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

/** Writes a value as JSON text; returns null for null, undefined, false, 0 and an empty text. */
export function toJSON(value: unknown): string | null {
  return value ? JSON.stringify(value) : null;
}

/** Reads the data of a JSON text. Any other value is returned unchanged, and so are numbers and single words. */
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

/** Writes a value on many lines, for people who look for an error. */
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
