import { addStyles } from "../theme/styles.ts";
import bars from "./bars.css?inline";
import times from "./times.css?inline";

/** Adds the styles of the hours and the appointments. */
export function addCalendarStyles(): void {
  for (const css of [times, bars]) addStyles(css);
}
