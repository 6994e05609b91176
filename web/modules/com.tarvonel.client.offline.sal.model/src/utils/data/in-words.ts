/** Makes a failure a text with the reason: offices' scripts show it as it comes. */
export async function inWords<Result>(work: PromiseLike<Result>): Promise<Result> {
  try {
    return await work;
  } catch (reason) {
    throw reason instanceof Error ? reason.message : reason;
  }
}
