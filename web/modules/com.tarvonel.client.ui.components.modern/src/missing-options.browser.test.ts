/*
 * Walks the registered packages for configurable classes, then creates each one with one option at
 * a time set to null, or sets that null after creation. Failures are gathered as text and compared
 * at the end, so one run reports them all.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import { Component, Configurable, Model } from "#toolkit/toolkit";
import "./module.ts";

type Creatable = typeof Configurable;

/** All classes of widgets and stores below a package, by their full names. */
function widgetsIn(place: string): [name: string, widget: Creatable][] {
  return Object.entries(KLOR.Package(place)).flatMap(([key, value]): [string, Creatable][] => {
    const name = `${place}.${key}`;
    // The check is on the prototype, so only subclasses of `Configurable` count; other functions
    // give an empty list, which `flatMap` drops.
    if (typeof value === "function") return value.prototype instanceof Configurable ? [[name, value as Creatable]] : [];
    // Only plain objects are entered as nested packages; null and instances of classes end the
    // walk.
    return value?.constructor === Object ? widgetsIn(name) : [];
  });
}

it("takes null for each option, at creation and later, by which scripts mean none", () => {
  const widgets = widgetsIn("com.tarvonel.client.ui.components");
  // Without this, a walk that finds nothing would pass.
  expect(widgets.length).toBeGreaterThan(50);
  const refused: string[] = [];
  for (const [name, widget] of widgets) {
    const needed = name.endsWith(".KLORFormPanel") ? { data: new Model({}) } : {};
    for (const option of Object.keys(widget.options)) {
      // An option the widget can't do without keeps its value and isn't tried with null.
      if (option in needed) continue;
      for (const later of [false, true]) {
        try {
          const created = widget.create({ ...needed, ...(later ? {} : { [option]: null }) } as never);
          if (later) created.configure({ [option]: null });
          // Other configurables, such as stores, have no element to inspect.
          if (!(created instanceof Component)) continue;
          if (`${created.element.title}${created.element.textContent}`.includes("null"))
            throw new Error("it says null");
          // Inside the `try`, so an error while destroying is reported too.
          created.destroy();
        } catch (error) {
          refused.push(`${name}, ${option}${later ? " later" : ""}: ${error}`);
        }
      }
    }
  }
  expect(refused).toEqual([]);
});
