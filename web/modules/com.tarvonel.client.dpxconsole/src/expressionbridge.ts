/** What stored snippets can do in the console. */

import { KLOR } from "#lib/utils";
import type { SnippetCallback } from "#modules/com.tarvonel.client.runtime/src/jsee";
import type { Application } from "./impl/application.ts";
import type { MessageOptions } from "./impl/messages.ts";

declare module "#modules/com.tarvonel.client.runtime/src/jsee" {
  interface ExpressionEngine {
    KLOREvalExpression: typeof evaluate;
    showMessage: typeof showMessage;
  }
}

/** Runs a snippet that calls `$RETURN` when it is ready. One that fails answers with its context as it was. */
function evaluate(expression: string, context: unknown, callback: SnippetCallback, callbackContext?: unknown): void {
  setTimeout(() => {
    try {
      $EXPR.executeExpression(expression, context, callback, callbackContext, true);
    } catch (error) {
      $EXPR.Logger.error(`The evaluation has failed, please review the syntax of the snippet: ${error}`);
      callback.call(callbackContext, context);
    }
  });
}

/** The snippet goes on when the message is answered, also by the back key. */
function showMessage(options: MessageOptions): void {
  const handler = KLOR.getCurrentApplication<Application>()?.getApplicationMessageUIHandler();
  if (handler) handler.showMessage({ ...options, backAnswers: true });
  else options.handler?.("");
}

$EXPR.KLOREvalExpression = evaluate;
$EXPR.showMessage = showMessage;
