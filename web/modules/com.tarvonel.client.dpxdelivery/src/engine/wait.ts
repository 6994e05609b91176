/**
 * Waits for an answer, and ends the work that needs it if something else has replaced that work meanwhile. A function that is
 * given `wait` must not wait in any other way: `npm run check` objects to it.
 */
export type Wait = <Answer>(answer: Answer | PromiseLike<Answer>) => Promise<Answer>;

export function waitUnlessReplaced(replaced: AbortSignal): Wait {
  return async (answer) => {
    const answered = await answer;
    replaced.throwIfAborted();
    return answered;
  };
}
