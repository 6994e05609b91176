import { answerOf, type Waiting } from "#modules/com.tarvonel.client.mvc/src/api";

interface Answers<Question, Answer> {
  performAsync(question: Question, waiting?: Waiting<Answer>): void;
}

/** Lets an operation answer a request directly, without a screen or a command. */
export function ask<Question, Answer>(
  Operation: new () => Answers<Question, Answer>,
  question: Question,
): PromiseLike<Answer> {
  return answerOf((responder) => new Operation().performAsync(question, responder));
}
