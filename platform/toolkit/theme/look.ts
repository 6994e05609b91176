import look from "./look.css?inline";
import { wear } from "./wear.ts";

/** Gives the page its colours, sizes, signs and letters. */
export function wearLook(): void {
  wear(look);
}
