import { type Outcome, withFallback } from "#lib/utils";
import { logger } from "../utils/query.ts";

/** Does without what can't be read; the reason stands in the log. */
export function orNone<Item>(reading: Outcome<Item[]>): Outcome<Item[]> {
  return withFallback(reading, (reason): Item[] => {
    logger().error(reason);
    return [];
  });
}
