import { addStyles } from "../theme/styles.ts";
import bars from "./bars.css?inline";
import times from "./times.css?inline";

/** The hours of a day, and the appointments on them. */
export function addCalendarStyles(): void {
  for (const css of [times, bars]) addStyles(css);
}
