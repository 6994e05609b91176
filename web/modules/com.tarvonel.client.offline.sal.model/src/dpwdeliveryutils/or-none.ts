import { type Outcome, withFallback } from "#lib/utils";
import { logger } from "../utils/query.ts";

/** If something can't be read, logs the reason and goes on with an empty list. */
export function orNone<Item>(reading: Outcome<Item[]>): Outcome<Item[]> {
  return withFallback(reading, (reason): Item[] => {
    logger().error(reason);
    return [];
  });
}
