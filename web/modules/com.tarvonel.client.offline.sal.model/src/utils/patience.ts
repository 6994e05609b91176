const MINUTE = 60_000;

/** Lets time pass before another attempt. Tests replace this. */
export const pauses = {
  letPass: (milliseconds: number): Promise<void> => new Promise((go) => setTimeout(go, milliseconds)),
};

/** Waits for code of another module, which may never say that it is done: no other sync, for example, could begin until then. */
export async function withPatience<T>(work: PromiseLike<T>, limit = 5 * MINUTE): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, fail) => {
    timer = setTimeout(() => fail(new Error("It never said that it was done")), limit);
  });
  return Promise.race([work, late]).finally(() => clearTimeout(timer));
}
