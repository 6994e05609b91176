import icons from "./icons.css?inline";
import look from "./look.css?inline";
import { wear } from "./wear.ts";
import widgets from "./widgets.css?inline";

/** Gives the page its colours, sizes and signs. */
export function wearLook(): void {
  for (const css of [look, icons, widgets]) wear(css);
}
