import { Deferred, isOutcome, type Outcome } from "#lib/utils/deferred";
import { KLOR } from "#lib/utils/klor";

declare module "#lib/utils/klor" {
  interface Klor {
    /** Makes a deferred, with or without `new`. */
    Deferred: typeof Deferred & (<T = unknown>() => Deferred<T>);
    when: typeof when;
  }
}

/**
 * Joins work into one outcome: resolved with one value for each item, in order, when all are done; rejected with the first
 * failure. An item that isn't asynchronous work counts as done. A single item passes on all its values.
 */
export function when(items: readonly unknown[]): Outcome<unknown> {
  if (items.length === 1 && isOutcome(items[0])) return Deferred.of(items[0]).promise();

  const joined = new Deferred<unknown>();
  const results = [...items];
  let waiting = 1;
  const finish = () => {
    if (--waiting === 0) joined.resolveWith(joined, results);
  };
  items.forEach((item, index) => {
    if (!isOutcome(item)) return;
    waiting++;
    item.then(
      (...values: unknown[]) => {
        results[index] = values.length > 1 ? values : values[0];
        finish();
      },
      (...reasons: unknown[]) => void joined.reject(...reasons),
    );
  });
  finish();
  return joined.promise();
}

KLOR.Deferred = new Proxy(Deferred, { apply: () => new Deferred() }) as typeof KLOR.Deferred;
KLOR.when = when;
