import { KLOR } from "#lib/utils";
import type { PanelOptions } from "#toolkit/toolkit";
import type { Application } from "../app/application.ts";
import type { Root as Metamodel } from "../metamodel/root.ts";

/** The options for every screen of the explorer. */
export interface ScreenOptions extends PanelOptions {
  meta: Metamodel;
}

export function application(): Application {
  return KLOR.getCurrentApplication<Application>()!;
}
