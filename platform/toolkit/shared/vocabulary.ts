import { KLOR } from "#lib/utils";
import { type Definable, define } from "../core/registry.ts";
import { TranslationService } from "../core/texts.ts";
import { CacheService } from "./data/cache-service.ts";
import { LoadMask } from "./load-mask.ts";
import { NotificationManager } from "./notifications.ts";

const shared: [name: string, typeName: string, widget: object][] = [];

/** Remembers a widget that tablets and phones share, until `defineShared` registers it. */
export function shareWidget<Declaring>(name: string, typeName: string, widget: Definable<Declaring>): void {
  shared.push([name, typeName, widget]);
}

/**
 * Registers everything that tablets and phones share, under names of the module that the page loads. A widget that the module has
 * defined itself stays.
 */
export function defineShared(module: string): void {
  for (const [name, typeName, widget] of shared) {
    if (!KLOR.getClass(`${module}.${name}`, true)) define(`${module}.${name}`, typeName, widget);
  }
  KLOR.Package(`${module}.data`).Class("CacheService", CacheService);
  KLOR.Package(`${module}.notifications`).Class("NotificationManager", NotificationManager);
  KLOR.Package(`${module}.impl`).Class("TranslationService", TranslationService);
  KLOR.Package("com.tarvonel.client.ui.components.utils").Class("LoadMask", LoadMask);
}
