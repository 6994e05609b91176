import { Deferred, type Outcome } from "#lib/utils";

/** Tells callbacks how asynchronous work has ended, and whoever awaits it. A failure is a text that says why. */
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
