import { KLOR } from "#lib/utils/klor";

declare module "#lib/utils/klor" {
  interface Klor {
    stringEndsWith: typeof stringEndsWith;
    string: typeof string;
  }
}

const string = { capitalize, camelCase, substitute };

function stringEndsWith(text: string | null | undefined, suffix: string): boolean {
  return Boolean(text) && text!.endsWith(suffix);
}

function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** "standalone_edit" becomes "standaloneEdit". */
function camelCase(text: string): string {
  return text.replace(/_([a-z])/gi, (_, letter: string) => letter.toUpperCase());
}

/** Replaces each "{{name}}" by the value of that name, or by nothing if there is none. */
function substitute(template: unknown, values?: Record<string, unknown> | null): string {
  return String(template).replace(/{{(.*?)}}/g, (_, name: string) => String(values?.[name] ?? ""));
}

Object.assign(KLOR, { stringEndsWith, string });
