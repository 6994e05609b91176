import type Sqlite from "better-sqlite3-multiple-ciphers";
import { columnNames } from "#container/column-names";

/** A compiled statement. */
export interface Prepared {
  statement: Sqlite.Statement;
  /** The columns of its records. */
  names: string[];
  /** The statement that writes each record as JSON text, if there can be one. */
  texts(form: Form): Texts | undefined;
}

/** How a record is written: with the names of its columns, or as a mere list of its values. */
export type Form = "object" | "list";
export type Texts = Sqlite.Statement<unknown[], string>;

/** How many statements stay compiled. */
const LIMIT = 300;
/** Longer ones hold lists of values that are unlikely to come again. */
const LONGEST = 20_000;

const QUOTED_TEXT_OR_PLACE = /'(?:[^']|'')*'|"(?:[^"]|"")*"|`(?:[^`]|``)*`|\[[^\]]*\]|--.*|\/\*[\s\S]*?\*\/|\?/;
/** A number that a column is set to or compared with. Elsewhere a number may mean a column, as in ORDER BY 1. */
const NUMBER = /(?<=(?:=|IS NOT) )\d{1,15}(?:\.\d+)?(?![\w.])/;
const VALUE_OR_OTHERS = new RegExp(`${QUOTED_TEXT_OR_PLACE.source}|${NUMBER.source}`, "g");

/**
 * Compiles statements, which takes longer than running most of them, and keeps them for the next time. Pages write values into
 * the text of a statement. These are taken out again, so that the same compiled statement serves the next record.
 */
export class PreparedStatements {
  /** Keyed by text, the latest used at the end; undefined for a text that compiles only with its values in it. */
  readonly #known = new Map<string, Prepared | undefined>();

  constructor(private readonly sqlite: Sqlite.Database) {}

  /** Returns the compiled statement, and the values to run it with. */
  prepare(text: string, values?: unknown[]): { prepared: Prepared; values: unknown[] } {
    const isWritten = !values?.length && text.length <= LONGEST && isAboutData(text);
    const bound = isWritten ? withoutValues(text) : undefined;
    const prepared = bound && this.#find(bound.text);
    if (prepared) return { prepared, values: bound.values };
    return { prepared: this.#compile(text), values: values ?? [] };
  }

  /** After a change of tables, a statement may have other columns. */
  forget(): void {
    this.#known.clear();
  }

  #find(text: string): Prepared | undefined {
    const isKnown = this.#known.has(text);
    const prepared = isKnown ? this.#known.get(text) : this.#tryToCompile(text);
    this.#known.delete(text);
    this.#known.set(text, prepared);
    if (this.#known.size > LIMIT) this.#known.delete(this.#known.keys().next().value!);
    return prepared;
  }

  #tryToCompile(text: string): Prepared | undefined {
    try {
      const prepared = this.#compile(text);
      return prepared.names.some((name) => name.includes("?")) ? undefined : prepared;
    } catch {
      return undefined; // for example, a quoted text stands where a name has to be
    }
  }

  #compile(text: string): Prepared {
    const statement = this.sqlite.prepare(text);
    if (!statement.reader) return { statement, names: [], texts: () => undefined };
    const names = statement.columns().map(({ name }) => name);
    if (!isSelect(text)) return { statement, names, texts: () => undefined };
    const written = columnNames(text, names);
    const compiled = new Map<Form, Texts | undefined>();
    const texts = (form: Form) => {
      if (!compiled.has(form)) compiled.set(form, this.#compileAsText(text, written, form));
      return compiled.get(form);
    };
    return { statement, names: written, texts };
  }

  /** Lets the database write the JSON text itself, which takes less than half the time of making objects first. */
  #compileAsText(select: string, names: string[], form: Form): Texts | undefined {
    const columns = names.map((_, index) => `c${index}`);
    const members = names.map((name, index) => `'${name.replaceAll("'", "''")}', c${index}`);
    const record = form === "list" ? `json_array(${columns})` : `json_object(${members})`;
    try {
      return this.sqlite
        .prepare<unknown[], string>(
          `WITH answer(${columns}) AS (${select.replace(/;\s*$/, "")}\n) SELECT ${record} FROM answer`,
        )
        .pluck();
    } catch {
      return undefined; // there are more columns than a function takes arguments
    }
  }
}

export function isAboutData(text: string): boolean {
  return /^\s*(select|with|values|insert|replace|update|delete)\b/i.test(text);
}

export function isSelect(text: string): boolean {
  return /^\s*(select|with|values)\b/i.test(text);
}

/** The statement with a "?" in place of each value. Undefined if it had any "?" before. */
function withoutValues(text: string): { text: string; values: unknown[] } | undefined {
  const values: unknown[] = [];
  let hasPlaces = false;
  const bound = text.replace(VALUE_OR_OTHERS, (found) => {
    if (found === "?") hasPlaces = true;
    if (found.startsWith("'")) values.push(found.slice(1, -1).replaceAll("''", "'"));
    else if (/^\d/.test(found))
      values.push(found.includes(".") ? Number(found) : BigInt(found)); // otherwise 3 would become 3.0
    else return found;
    return "?";
  });
  return hasPlaces ? undefined : { text: bound, values };
}
