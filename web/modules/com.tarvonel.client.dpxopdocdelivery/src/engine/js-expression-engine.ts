import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { functionNamed, NamedImage } from "../expressions/functions.ts";
import { type Formula, parse } from "../expressions/parser.ts";
import { isPicklistPair, isRecord, type Members, memberOf, textOf } from "../expressions/values.ts";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";
import type { PendingNodeProcessCollection } from "./pending-node-items.ts";

/** The place in the document for which an expression is evaluated. */
export interface EvaluationParameters {
  node?: Element;
  pendingNodeItems?: PendingNodeProcessCollection;
  /** Makes a record's text fit for the place. Texts that the template itself contains stay as they are. */
  prepare?(text: string): string;
}

/** Replaces a template function on this device. */
export type Interceptor = (value: unknown, parameters?: EvaluationParameters) => unknown;

/** Evaluates the expressions of one document, such as `$D.WO.Name`, over its records and their descriptions. */
export class JSExpressionEngine extends BaseObject {
  readonly #interceptors = new Map<string, { interceptor: Interceptor; context: unknown }>();
  readonly #properties = new Map<string, unknown>();
  readonly #formulas = new Map<string, Formula | undefined>();
  #roots = new Map<string, Members>();

  constructor(readonly owner: DeliveryEngineImpl) {
    super();
  }

  addInterceptor(macro: string, interceptor: Interceptor, context?: unknown): void {
    this.#interceptors.set(macro, { interceptor, context });
  }

  /** Passes the value to the function's interceptor. If there is none, the function does its own work. */
  intercept(
    macro: string,
    value: unknown,
    parameters: EvaluationParameters | undefined,
    otherwise: () => unknown,
  ): unknown {
    const found = this.#interceptors.get(macro);
    return found ? found.interceptor.call(found.context, value, parameters) : otherwise();
  }

  initialize({ contextRoots }: { contextRoots: string[] }): void {
    this.#roots = new Map(contextRoots.map((name) => [name, {}]));
  }

  addContext(context: Members, root: string): void {
    Object.assign(this.#roots.get(root) ?? {}, context);
  }

  /** Whether there are records for an alias, or none that would fit. */
  __hasData(alias: string): boolean {
    return this.#roots.get("$D")?.[alias] !== undefined;
  }

  /** The description of a field of an alias, if there is one. */
  describeOf(alias: unknown, field: string): Members | undefined {
    const described = memberOf(this.#roots.get("$M") ?? {}, String(alias));
    return isRecord(described) ? (memberOf(described, field) as Members | undefined) : undefined;
  }

  setProperty(key: string, value: unknown): void {
    this.#properties.set(key, value);
  }

  getProperty<Value>(key: string): Value | undefined {
    return this.#properties.get(key) as Value | undefined;
  }

  /**
   * The value as a document shows it: the stored value of a picklist, the id of a record, and nothing if the expression fails.
   */
  evalExpression(expression: string, parameters?: EvaluationParameters): unknown {
    const formula = this.#formulaOf(expression);
    if (!formula) return "";
    const read = (value: unknown) => prepared(value, parameters?.prepare);
    try {
      const value = formula({
        root: (name) => this.#roots.get(name),
        read,
        call: (name, values) => functionNamed(name)({ jsee: this, parameters, read }, ...values),
      });
      if (value instanceof NamedImage) return value.fetch();
      if (isPicklistPair(value)) return value.value;
      return isRecord(value) && value["Id"] ? value["Id"] : value;
    } catch {
      return ""; // one fault in a template must not keep the customer from signing the rest
    }
  }

  /** Parses each expression once, however many lines it is evaluated for. */
  #formulaOf(expression: string): Formula | undefined {
    if (!this.#formulas.has(expression)) this.#formulas.set(expression, readable(expression));
    return this.#formulas.get(expression);
  }
}

/** Makes a record's value fit for its place. */
function prepared(value: unknown, prepare?: (text: string) => string): unknown {
  if (typeof value === "string") return unmarked(prepare ? prepare(value) : value);
  return prepare && isPicklistPair(value) ? { ...value, value: unmarked(prepare(textOf(value))) } : value;
}

/** Whatever a record says, it is no place to sign. */
function unmarked(text: string): string {
  return text.includes("klor-signature-") ? text.replaceAll("klor-signature-", "klor signature-") : text;
}

function readable(expression: string): Formula | undefined {
  try {
    return parse(expression);
  } catch {
    return undefined;
  }
}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.engine").Class("JSExpressionEngine", JSExpressionEngine);
