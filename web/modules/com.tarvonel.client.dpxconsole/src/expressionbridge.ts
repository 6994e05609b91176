/** The functions that stored snippets can call in the console. */

import { Deferred, KLOR } from "#lib/utils";
import type { SnippetCallback } from "#modules/com.tarvonel.client.runtime/src/jsee";
import type { Application } from "./impl/application.ts";
import type { MessageOptions } from "./impl/messages.ts";

declare module "#modules/com.tarvonel.client.runtime/src/jsee" {
  interface ExpressionEngine {
    KLOREvalExpression: typeof evaluate;
    showMessage: typeof showMessage;
  }
}

/**
 * A page stays blocked until its snippet calls `$RETURN`, or two of these periods have passed. One period isn't enough: a phone that
 * was asleep may wake up at the end of it, before the snippet could go on.
 */
const PATIENCE = 30_000;

/** How many messages of snippets are open. The time that the technician takes to read one doesn't count against the snippet. */
let openQuestions = 0;

/**
 * Runs a snippet, which calls `$RETURN` when it is ready. If it fails or never does, the callback gets the unchanged context.
 */
function evaluate(expression: string, context: unknown, callback: SnippetCallback, callbackContext?: unknown): void {
  const answer = new Deferred<unknown>().done((value) => callback.call(callbackContext, value));
  const fail = (reason: unknown) => {
    $EXPR.Logger.error(`Error while performing EVAL! Please check for syntax error in the JS snippet! =>${reason}`);
    answer.resolve(context);
  };
  let silences = 0;
  const limit = setInterval(() => {
    if (openQuestions === 0 && ++silences === 2) fail("It does not call $RETURN");
  }, PATIENCE);
  answer.done(() => clearInterval(limit));
  setTimeout(() => {
    try {
      $EXPR.executeExpression(expression, context, (value) => answer.resolve(value), undefined, true);
    } catch (error) {
      fail(error);
    }
  });
}

/** The snippet continues when the message is answered, or closed with the back key. */
function showMessage(options: MessageOptions): void {
  const ui = KLOR.getCurrentApplication<Application>()?.getApplicationMessageUIHandler();
  if (!ui) return void options.handler?.("");
  const handler = (button: string) => {
    openQuestions--;
    options.handler?.(button);
  };
  // some snippets give a single button instead of a list, or none, and then nobody could close the message
  const buttons = [options.buttons ?? []].flat();
  ui.showMessage({ ...options, buttons: buttons.length > 0 ? buttons : ["OK"], handler, backAnswers: true });
  openQuestions++; // not for a message that can't be shown
}

$EXPR.KLOREvalExpression = evaluate;
$EXPR.showMessage = showMessage;
