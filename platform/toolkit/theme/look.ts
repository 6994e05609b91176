import look from "./look.css?inline";
import { addStyles } from "./styles.ts";

/** Gives the page its colours, sizes, icons and fonts. */
export function applyLook(): void {
  addStyles(look);
}
