import { KLOR } from "#lib/utils";
import { Component, Configurable, Model } from "../toolkit.ts";

type Widget = typeof Configurable;

/** All widgets and stores that scripts find below a package, by their full names. */
function widgetsIn(place: string): [name: string, widget: Widget][] {
  return Object.entries(KLOR.Package(place)).flatMap(([key, value]): [string, Widget][] => {
    const name = `${place}.${key}`;
    if (typeof value === "function") return value.prototype instanceof Configurable ? [[name, value as Widget]] : [];
    return value?.constructor === Object ? widgetsIn(name) : [];
  });
}

/** What goes wrong if scripts give null for an option, by which they mean none: when they create a widget, and later. */
export function refusalsOfNull(place: string): string[] {
  const refusals: string[] = [];
  const widgets = widgetsIn(place);
  if (widgets.length === 0) throw new Error(`There are no widgets below ${place}`);
  for (const [name, widget] of widgets) {
    const needed = name.endsWith(".KLORFormPanel") ? { data: new Model({}) } : {};
    for (const option of Object.keys(widget.options).filter((each) => !(each in needed))) {
      for (const moment of ["first", "later"]) {
        try {
          const created = widget.create({ ...needed, ...(moment === "first" && { [option]: null }) } as never);
          if (moment === "later") created.configure({ [option]: null });
          if (!(created instanceof Component)) continue;
          if (`${created.element.title}${created.element.textContent}`.includes("null"))
            throw new Error("It says null");
          created.destroy();
        } catch (error) {
          refusals.push(`${name}, ${option}, ${moment}: ${error}`);
        }
      }
    }
  }
  return refusals;
}
