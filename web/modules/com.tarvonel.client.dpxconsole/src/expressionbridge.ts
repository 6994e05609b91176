/** What stored snippets can do in the console. */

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
 * Pages are blocked until their snippet has answered, or was silent twice for so long. When a phone wakes up in between, all
 * its sleep counts as one silence.
 */
const PATIENCE = 30_000;

/** What snippets ask the technician takes as long as it takes. */
let openQuestions = 0;

/** Runs a snippet that calls `$RETURN` when it is ready. One that fails, or never does, answers with its context as it was. */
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

/** The snippet goes on when the message is answered, also by the back key. */
function showMessage(options: MessageOptions): void {
  const ui = KLOR.getCurrentApplication<Application>()?.getApplicationMessageUIHandler();
  if (!ui) return void options.handler?.("");
  const handler = (button: string) => {
    openQuestions--;
    options.handler?.(button);
  };
  // some snippets name a single button without a list, or none: then nobody could close the message
  const buttons = [options.buttons ?? []].flat();
  ui.showMessage({ ...options, buttons: buttons.length > 0 ? buttons : ["OK"], handler, backAnswers: true });
  openQuestions++; // not for a message that can't be shown
}

$EXPR.KLOREvalExpression = evaluate;
$EXPR.showMessage = showMessage;
