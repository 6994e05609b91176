import { KLOR } from "#lib/utils";
import type { PanelOptions } from "#toolkit/toolkit";
import type { Application } from "../app/application.ts";
import type { Root as Metamodel } from "../metamodel/root.ts";

/** What every screen of the explorer is made with. */
export interface ScreenOptions extends PanelOptions {
  meta: Metamodel;
}

export function application(): Application {
  return KLOR.getCurrentApplication<Application>()!;
}
