import { Deferred, type Outcome } from "#lib/utils";

/**
 * Passes the outcome of asynchronous work to the callbacks, and to code that awaits it. A failure becomes a text with
 * the reason.
 */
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
