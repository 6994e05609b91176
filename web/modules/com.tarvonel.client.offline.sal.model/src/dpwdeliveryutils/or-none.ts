import { type Outcome, withFallback } from "#lib/utils";
import { logger } from "../utils/query.ts";

/** Goes on with an empty list where something can't be read. The reason stands in the log. */
export function orNone<Item>(reading: Outcome<Item[]>): Outcome<Item[]> {
  return withFallback(reading, (reason): Item[] => {
    logger().error(reason);
    return [];
  });
}
