import "#lib/framework";
import "#modules/com.tarvonel.client.ui.components.modern/src/module";
import { Service } from "#lib/core";
import { type Classes, KLOR } from "#lib/utils";
import { wearLook } from "#toolkit/theme/look";
import { type Component, create, isKnown, viewport } from "#toolkit/toolkit";

const TRANSLATIONS = "com.tarvonel.client.ui.components.modern.impl.TranslationService";

/** Makes a bare page ready for widgets: what the modules of the product do at their start. */
export function prepareWidgets(): void {
  if (KLOR.getCreateHelper("klor.button")) return;
  prepareToolkit();
  KLOR.getClient().registerService(new Service(undefined as never, "com.tarvonel.client.translation", TRANSLATIONS));
}

/** The same for tests that load modules, which bring their translations. */
export function prepareToolkit(): void {
  if (KLOR.getCreateHelper("klor.button")) return;
  KLOR.registerCreateHelper({ canCreate: isKnown, doCreate: (name, settings) => create(name, settings as object) });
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
