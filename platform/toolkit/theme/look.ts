import icons from "./icons.css?inline";
import look from "./look.css?inline";
import { wear } from "./wear.ts";

/** Gives the page its colours, sizes and signs. */
export function wearLook(): void {
  wear(look);
  wear(icons);
}
