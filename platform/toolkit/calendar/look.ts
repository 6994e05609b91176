import { wear } from "../theme/wear.ts";
import bars from "./bars.css?inline";
import times from "./times.css?inline";

/** The hours of a day, and the appointments on them. */
export function wearCalendar(): void {
  for (const css of [times, bars]) wear(css);
}
