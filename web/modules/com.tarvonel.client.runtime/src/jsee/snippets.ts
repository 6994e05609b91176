import type { Logger } from "#lib/services";
import { KLOR } from "#lib/utils";
import { snippetFunctions } from "./snippet-functions.ts";

/**
 * The functions that stored snippets call through `$EXPR`. Other modules add their own:
 *
 *     declare module "#modules/com.tarvonel.client.runtime/src/jsee" {
 *       interface ExpressionEngine {
 *         showMessage: typeof showMessage;
 *       }
 *     }
 *     $EXPR.showMessage = showMessage;
 */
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

/** The names that belong to the language itself, on a page or elsewhere. */
const LANGUAGE = new Set(
  `Array ArrayBuffer BigInt BigInt64Array BigUint64Array Boolean DataView Date Error EvalError Float32Array Float64Array
  Infinity Int16Array Int32Array Int8Array Intl JSON Map Math NaN Number Object Promise Proxy RangeError ReferenceError
  Reflect RegExp Set String Symbol SyntaxError TypeError URIError Uint16Array Uint32Array Uint8Array Uint8ClampedArray
  WeakMap WeakSet decodeURI decodeURIComponent encodeURI encodeURIComponent escape eval isFinite isNaN parseFloat parseInt
  undefined unescape`.split(/\s+/),
);

/** Functions of the page that people take for granted in scripts. A snippet mustn't fail because it logs a line. */
const USUAL = new Set("alert clearInterval clearTimeout confirm console prompt setInterval setTimeout".split(" "));

/** What of the language is given to snippets like their other values: they find it more quickly than through their own scope. */
const BUILT_IN = [...LANGUAGE].filter((name) => !["eval", "undefined", "NaN", "Infinity"].includes(name));
const GIVEN = [
  ...["context", "callback", "callbackContext", "async", "$EXPR", "$RETURN"],
  ...Object.keys(snippetFunctions),
  ...BUILT_IN,
];

/**
 * Creates a function that runs a text with `this` as its outermost scope. Stored snippets are written in the language's sloppy
 * mode, which also allows `with`. Their given values are parameters of the inner function, since parameters keep their values
 * if a snippet declares them again: `var context = $EXPR.toObject(context)`.
 */
const runnerIn = new Function(
  `with (this) return function (${GIVEN}) { return eval(arguments[${GIVEN.length}]) }`,
) as () => (...givenAndText: unknown[]) => unknown;

/**
 * Runs a snippet of the org's configuration and returns the value of its last statement. A snippet that isn't `async` also
 * passes that value to the callback; an `async` one calls `$RETURN` when it is ready.
 *
 * A snippet can use its context, the functions of snippet-functions.ts, `$EXPR`, JavaScript itself and the functions in `USUAL`,
 * but no other name of the page. This keeps the org's own code from depending on the page, but doesn't stop code that wants to
 * break out.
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
  const given = [
    ...[KLOR.toObject(context), callback, callbackContext, async, $EXPR, $RETURN],
    ...Object.values(snippetFunctions),
    ...BUILT_IN.map((name) => Reflect.get(globalThis, name)),
  ];
  const scope = ownScope();
  const value = runnerIn.call(scope).call(scope, ...given, expression);
  if (!async) callback?.call(callbackContext, value);
  return value;
}

/**
 * The global object of a snippet, which the snippet also finds as `window`. It holds the variables that the snippet sets
 * without declaring them, and claims to have every name, so that the snippet finds none on the page.
 */
function ownScope(): object {
  const isFound = (name: string) => LANGUAGE.has(name) || (USUAL.has(name) && name in globalThis);
  const scope: object = new Proxy(Object.create(null), {
    has: (_names, name) => !isFound(String(name)),
    get: (names, name) => (isFound(String(name)) && !(name in names) ? ofPage(String(name)) : names[name]),
  });
  return Object.assign(scope, { window: scope });
}

/** Timers and message boxes work only if they are called on the page's own window. */
function ofPage(name: string): unknown {
  const value = Reflect.get(globalThis, name);
  return USUAL.has(name) && typeof value === "function" ? value.bind(globalThis) : value;
}
