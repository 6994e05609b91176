/** The functions that stored snippets can call in the console. */

import { Deferred, KLOR } from "#lib/utils";
import { afterSilence, noteQuestion } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/patience";
import type { SnippetCallback } from "#modules/com.tarvonel.client.runtime/src/jsee";
import type { Application } from "./impl/application.ts";
import type { MessageOptions } from "./impl/messages.ts";

declare module "#modules/com.tarvonel.client.runtime/src/jsee" {
  interface ExpressionEngine {
    KLOREvalExpression: typeof evaluate;
    showMessage: typeof showMessage;
  }
}

/** A page stays blocked until its snippet calls `$RETURN`, or has been silent for so many milliseconds. */
const PATIENCE = 60_000;

/**
 * Runs a snippet, which calls `$RETURN` when it is ready. If it fails or never does, the callback gets the unchanged context.
 */
function evaluate(expression: string, context: unknown, callback: SnippetCallback, callbackContext?: unknown): void {
  const answer = new Deferred<unknown>().done((value) => callback.call(callbackContext, value));
  const fail = (reason: unknown) => {
    $EXPR.Logger.error(`Error while performing EVAL! Please check for syntax error in the JS snippet! =>${reason}`);
    answer.resolve(context);
  };
  answer.done(afterSilence(PATIENCE, () => fail("It does not call $RETURN")));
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
  // some snippets give a single button instead of a list, or none, and then nobody could close the message
  const given = [options.buttons ?? []].flat();
  const buttons = given.length > 0 ? given : ["OK"];
  const noteAnswer = noteQuestion();
  const handler = (button: string) => {
    noteAnswer();
    options.handler?.(button);
  };
  try {
    ui.showMessage({ ...options, buttons, handler, backAnswers: true });
  } catch (error) {
    noteAnswer(); // nobody can answer a message that isn't shown
    throw error;
  }
}

$EXPR.KLOREvalExpression = evaluate;
$EXPR.showMessage = showMessage;
