import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/page-data";
import { type Call, type Expression, parseExpression } from "#modules/com.tarvonel.client.runtime/src/jsee";
import type { FieldTypes } from "../impl/rules.ts";
import { functions } from "./functions.ts";

type Members = Record<string, unknown>;

/** The root of paths to records in formulas, such as `$D.WO_PARTS`. */
export const DATA = "$D";

export const FORMULA_ERROR = { error: "Warning: Error found in configured formula." };

/** Computes formulas such as `$SUMOF($D.WO_PARTS,"Price__c")`, which read records and lists of lines by name. */
export class FormulaFieldEngine extends BaseObject {
  #roots: Record<string, Members> = {};
  readonly #properties = new Map<string, unknown>();
  readonly #failed = new Set<string>();

  /** Forgets all records, and sets the names that paths in formulas can start with. */
  initialize({ contextRoots }: { contextRoots: string[] }): void {
    this.#roots = Object.fromEntries(contextRoots.map((name) => [name, {}]));
  }

  addContext(members: Members, root: string): void {
    Object.assign(this.#roots[root]!, members);
  }

  /** A record by its alias, or a list of lines. */
  getContext(alias: string): unknown {
    return this.#roots[DATA]?.[alias];
  }

  /** Changes a field, if the record has it. */
  updateValue(alias: string, field: string, value: unknown): void {
    const record = this.getContext(alias) as Members | undefined;
    if (record && Object.hasOwn(record, field)) record[field] = value;
  }

  /** For callers' own use: formulas don't read properties. */
  setProperty(key: string, value: unknown): void {
    this.#properties.set(key, value);
  }

  getProperty(key: string): unknown {
    return this.#properties.get(key);
  }

  /** The value of a formula, or an object with an error. Dividing by 0 gives an empty text. */
  resolveFormula(formula: string): unknown {
    try {
      const value = this.#valueOf(parseExpression(formula));
      return typeof value === "number" && !Number.isFinite(value) ? "" : value;
    } catch (error) {
      this.report(formula, error);
      return { ...FORMULA_ERROR };
    }
  }

  /** Reports a formula only once, even if it fails for many lines. */
  report(formula: string, error: unknown): void {
    if (this.#failed.has(formula)) return;
    this.#failed.add(formula);
    KLOR.getLoggingService().getLogger("KLOR-businessrules").warning(`${formula} fills no field: ${error}`);
  }

  /** Whether a formula reads a field that is hidden from the technician. Its result would be wrong. */
  readsHidden(formula: string, fields: FieldTypes): boolean {
    const isHidden = (record: unknown, field: string) => {
      const types = fields[(record as TransactionRecord | undefined)?.attributes?.type ?? ""];
      return types !== undefined && !(field in types) && !Object.hasOwn(record as object, field);
    };
    const reads = (expression: Expression): boolean => {
      if ("path" in expression) {
        const [root, section] = expression.path as [string, string];
        const members = this.#roots[root] ?? {};
        if (section in members && members[section] === undefined) return true; // the lines of this section are hidden
        return isHidden(this.#find(expression.path.slice(0, -1)), expression.path.at(-1)!);
      }
      if ("value" in expression) return false;
      const [list, field] = expression.operands;
      const lines = list && "path" in list ? this.#find(list.path) : undefined;
      const name = field && "value" in field && String(field.value); // `$SUMOF($D.WO_PARTS,"Price__c")`
      if (Array.isArray(lines) && name && lines.some((line) => isHidden(line, name))) return true;
      return expression.operands.some(reads);
    };
    try {
      return reads(parseExpression(formula));
    } catch {
      return false; // `resolveFormula` reports it
    }
  }

  #valueOf(expression: Expression): unknown {
    if ("value" in expression) return expression.value;
    if ("path" in expression) {
      if (!Object.hasOwn(this.#roots, expression.path[0]!)) throw new Error(`There is no ${expression.path[0]}`);
      return this.#find(expression.path) ?? ""; // an empty field counts as an empty text, as editors store it
    }
    const run = functions.get(expression.name);
    if (!run) throw new Error(`There is no function ${expression.name}`);
    return run(...this.#operandsOf(expression));
  }

  #find(path: string[]): unknown {
    return path.reduce<unknown>(memberOf, this.#roots);
  }

  /** Formulas may compare a check box with the text "true" or "false". */
  #operandsOf({ name, operands }: Call): unknown[] {
    const values = operands.map((operand) => this.#valueOf(operand));
    if (!/[$.](NOT)?EQUAL$/.test(name) || !values.some((value) => typeof value === "string")) return values;
    return values.map((value, index) =>
      typeof value === "boolean" && "path" in operands[index]! ? `${value}` : value,
    );
  }
}

/** Returns nothing if the record doesn't have the member. Fails if there is no record. */
function memberOf(holder: unknown, name: string): unknown {
  return Object.hasOwn(holder as object, name) ? (holder as Members)[name] : undefined;
}

KLOR.Package("com.tarvonel.client.dpxbizrules.formulafield").Class("FormulaFieldEngine", FormulaFieldEngine);
