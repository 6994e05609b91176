import { KLOR } from "#lib/utils";
import { define } from "../core/registry.ts";
import { TranslationService } from "../core/texts.ts";
import { CacheService } from "./data/cache-service.ts";
import { LoadMask } from "./load-mask.ts";
import { NotificationManager } from "./notifications.ts";

const offered: [name: string, typeName: string, widget: object][] = [];

/** Keeps a widget that tablets and phones have in common. */
export function offer(name: string, typeName: string, widget: object): void {
  offered.push([name, typeName, widget]);
}

/** Names all that tablets and phones have in common after the module that a page loads. */
export function speakAs(module: string): void {
  for (const [name, typeName, widget] of offered) define(`${module}.${name}`, typeName, widget);
  KLOR.Package(`${module}.data`).Class("CacheService", CacheService);
  KLOR.Package(`${module}.notifications`).Class("NotificationManager", NotificationManager);
  KLOR.Package(`${module}.impl`).Class("TranslationService", TranslationService);
  KLOR.Package("com.tarvonel.client.ui.components.utils").Class("LoadMask", LoadMask);
}
