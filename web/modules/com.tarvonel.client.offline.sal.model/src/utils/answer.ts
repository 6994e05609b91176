import { Deferred, type Outcome } from "#lib/utils";

/** Has another answer where the work fails. (After a plain `then` it would still count as failed.) */
export function withFallback<Result, Other>(
  work: Outcome<Result>,
  fallback: (reason: unknown) => Other,
): Outcome<Result | Other> {
  const outcome = new Deferred<Result | Other>();
  work.done((result) => outcome.resolve(result));
  work.fail((reason: unknown) => outcome.resolve(fallback(reason)));
  return outcome.promise();
}

/** Tells the end of asynchronous work to callbacks and to who awaits it. A failure is a text that says why. */
export function answer<Result>(
  work: PromiseLike<Result>,
  onSuccess?: (result: Result) => void,
  onError?: (reason: string) => void,
): Outcome<Result> {
  const outcome = new Deferred<Result>();
  if (onSuccess) outcome.done(onSuccess);
  if (onError) outcome.fail(onError);
  work.then(
    (result) => void outcome.resolve(result),
    (reason) => void outcome.reject(reason instanceof Error ? reason.message : reason),
  );
  return outcome.promise();
}
