import type { Logger } from "#lib/services";
import { KLOR } from "#lib/utils";
import { snippetFunctions } from "./snippet-functions.ts";

/** What stored snippets call. Other modules add operations of their own. */
export interface ExpressionEngine {
  executeExpression: typeof executeExpression;
  toJSON: typeof KLOR.toJSON;
  toObject: typeof KLOR.toObject;
  ajax: typeof KLOR.ajax;
  Logger: Logger;
}

export type SnippetCallback = (value: unknown) => void;

declare global {
  var $EXPR: ExpressionEngine;
}

globalThis.$EXPR ??= {} as ExpressionEngine;
Object.assign($EXPR, {
  executeExpression,
  toJSON: KLOR.toJSON,
  toObject: KLOR.toObject,
  ajax: KLOR.ajax,
  Logger: KLOR.getLoggingService().getLogger("JSEE"),
});

/** What the language itself brings along. */
const LANGUAGE = ["Array", "BigInt", "Boolean", "Date", "Error", "Infinity", "Intl", "JSON", "Map", "Math", "NaN"]
  .concat(["Number", "Object", "Promise", "RangeError", "RegExp", "Set", "String", "Symbol", "TypeError", "isFinite"])
  .concat(["isNaN", "parseFloat", "parseInt", "encodeURIComponent", "decodeURIComponent", "encodeURI", "decodeURI"])
  .concat(["undefined", "eval"]);

/** Runs in a scope of its own; needs the loose form of the language, which has `with`. */
const run = new Function("$scope", "with ($scope) { return eval($code) }") as (scope: object) => unknown;

/**
 * Runs a snippet of the org's configuration and answers the value of its last statement. A snippet that isn't `async` also
 * hands that value to the callback; an `async` one calls `$RETURN` when it is ready.
 *
 * A snippet sees its context, the functions of snippet-functions.ts and `$EXPR`, but not the page around it.
 */
function executeExpression(
  expression: string,
  context?: unknown,
  callback?: SnippetCallback,
  callbackContext?: unknown,
  async = false,
): unknown {
  let hasReturned = false;
  const $RETURN = (value: unknown) => {
    if (hasReturned) throw new Error("Attempted to RETURN twice in the same expression!");
    hasReturned = true;
    callback?.call(callbackContext, value);
  };
  const known = {
    context: KLOR.toObject(context),
    callback,
    callbackContext,
    async,
    $EXPR,
    ...snippetFunctions,
    $RETURN,
  };
  const value = run(scopeOf({ ...known, $code: expression }));
  if (!async) callback?.call(callbackContext, value);
  return value;
}

function scopeOf(known: Record<string, unknown>): object {
  return new Proxy(known, {
    has: (_, name) => typeof name === "string" && !(LANGUAGE.includes(name) && !(name in known)),
    get: (_, name) => (typeof name === "string" ? known[name] : undefined),
  });
}
