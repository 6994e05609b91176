import "#lib/framework";
import "#modules/com.tarvonel.client.ui.components.modern/src/module";
import { Service } from "#lib/core";
import { type Classes, KLOR } from "#lib/utils";
import { wearLook } from "#toolkit/theme/look";
import { type Component, create, isKnown, viewport } from "#toolkit/toolkit";

const TRANSLATIONS = "com.tarvonel.client.ui.components.modern.impl.TranslationService";

/** Makes a bare page ready for widgets: what the modules of the product do at their start. Some tests load modules themselves. */
export function prepareWidgets(hasTranslations = false): void {
  if (KLOR.getCreateHelper("klor.button")) return;
  KLOR.registerCreateHelper({ canCreate: isKnown, doCreate: (name, settings) => create(name, settings as object) });
  const translations = new Service(undefined as never, "com.tarvonel.client.translation", TRANSLATIONS);
  if (!hasTranslations) KLOR.getClient().registerService(translations);
  wearLook();
}

type Widget = {
  [Name in keyof Classes]: Classes[Name] extends new (...args: never[]) => Component ? Name : never;
}[keyof Classes];

/** Makes a widget and puts it on the screen. */
export function show<Name extends Widget>(name: Name, settings?: object): InstanceType<Classes[Name]> {
  const widget = create<Component>(name, settings);
  viewport().add(widget);
  return widget as InstanceType<Classes[Name]>;
}

/** Takes everything off the screen. */
export function clearScreen(): void {
  viewport().removeAll();
}
