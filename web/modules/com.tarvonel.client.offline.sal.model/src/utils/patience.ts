const MINUTE = 60_000;

/** Lets time pass before another attempt. Tests replace this. */
export const pauses = {
  letPass: (milliseconds: number): Promise<void> => new Promise((go) => setTimeout(go, milliseconds)),
};

/** Waits for code of another module, which may never say that it is done: no other sync, for example, could begin until then. */
export async function withPatience<T>(work: PromiseLike<T>, limit = 5 * MINUTE): Promise<T> {
  let stop: (() => void) | undefined;
  const late = new Promise<never>((_, fail) => {
    stop = afterSilence(limit, () => fail(new Error("It never said that it was done")));
  });
  return Promise.race([work, late]).finally(stop);
}

/** The messages of other modules' code that are open. */
const openQuestions = new Set<symbol>();

/** Notes that such a message is open. The returned function notes its end. */
export function noteQuestion(): () => void {
  const question = Symbol("question");
  openQuestions.add(question);
  return () => void openQuestions.delete(question);
}

/**
 * Calls back when other modules' code has been silent for so long, and returns a function that prevents it. The time that the
 * technician takes to read its messages doesn't count. The limit has two halves: a phone that was asleep may wake up at the end
 * of one, before the code could go on.
 */
export function afterSilence(limit: number, tell: () => void): () => void {
  let halves = 0;
  const timer = setInterval(() => {
    if (openQuestions.size === 0 && ++halves === 2) tell();
  }, limit / 2);
  return () => clearInterval(timer);
}
