import "#lib/framework";
import { Service } from "#lib/core";
import { type Classes, KLOR } from "#lib/utils";
import { TranslationService } from "../core/texts.ts";
import { UIElementsCreationHelper } from "../shared/start.ts";
import { applyLook } from "../theme/look.ts";
import { type Component, create, viewport } from "../toolkit.ts";

/** Prepares a bare page for widgets, as the product's modules do when they start. */
export function prepareWidgets(): void {
  if (KLOR.getCreateHelper("klor.button")) return;
  prepareToolkit();
  KLOR.Package("testing").Class("TranslationService", TranslationService);
  const service = new Service(undefined as never, "com.tarvonel.client.translation", "testing.TranslationService");
  KLOR.getClient().registerService(service);
}

/** Prepares a page for tests that load modules, which provide the translations. */
export function prepareToolkit(): void {
  if (KLOR.getCreateHelper("klor.button")) return;
  KLOR.registerCreateHelper(new UIElementsCreationHelper());
  applyLook();
}

type Widget = {
  [Name in keyof Classes]: Classes[Name] extends new (...args: never[]) => Component ? Name : never;
}[keyof Classes];

/** Creates a widget and shows it on the screen. */
export function show<Name extends Widget>(name: Name, settings?: object): InstanceType<Classes[Name]> {
  const widget = create<Component>(name, settings);
  viewport().add(widget);
  return widget as InstanceType<Classes[Name]>;
}

export function clearScreen(): void {
  viewport().removeAll();
}
