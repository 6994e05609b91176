import { KLOR } from "#lib/utils";
import { Component, Configurable, Model } from "../toolkit.ts";

type Widget = typeof Configurable;

/** What scripts call the values that they keep on a widget. */
const OWN_NAMES = `part place list icon input box members settings example holder floating lifetime order line local heading field
  steps state phase entries choices choice files cells nodes tell build fill draw leave enter finish prepare follow wait take lock`;

/** All widgets and stores that scripts find below a package, by their full names. */
function widgetsIn(place: string): [name: string, widget: Widget][] {
  return Object.entries(KLOR.Package(place)).flatMap(([key, value]): [string, Widget][] => {
    const name = `${place}.${key}`;
    if (typeof value === "function") return value.prototype instanceof Configurable ? [[name, value as Widget]] : [];
    return value?.constructor === Object ? widgetsIn(name) : [];
  });
}

/**
 * What goes wrong with widgets if scripts use them in their ways: they give null for any option, at creation or later, by which
 * they mean none, and keep values of their own on a widget, under any name.
 */
export function troublesOfScripts(place: string): string[] {
  const troubles: string[] = [];
  const attempt = (what: string, work: () => Configurable) => {
    try {
      const created = work();
      if (!(created instanceof Component)) return;
      if (`${created.element.title}${created.element.textContent}`.includes("null")) throw new Error("It says null");
      created.destroy();
    } catch (error) {
      troubles.push(`${what}: ${error}`);
    }
  };
  const widgets = widgetsIn(place);
  if (widgets.length === 0) throw new Error(`There are no widgets below ${place}`);
  for (const [name, widget] of widgets) {
    const needed = name.endsWith(".KLORFormPanel") ? { data: new Model({}) } : {};
    const create = (settings: object) => widget.create({ ...needed, ...settings } as never) as Configurable;
    for (const option of Object.keys(widget.options).filter((each) => !(each in needed))) {
      attempt(`${name} without ${option}`, () => create({ [option]: null }));
      attempt(`${name}, later without ${option}`, () => {
        const created = create({});
        created.configure({ [option]: null });
        return created;
      });
    }
    if (!(widget.prototype instanceof Component)) continue;
    for (const own of OWN_NAMES.split(/\s+/).filter((each) => !(each in widget.options))) {
      const value = { Id: "1" };
      attempt(`${name} with ${own}`, () => {
        const created = create({ [own]: value });
        if (Reflect.get(created, own) !== value) throw new Error("It is lost");
        return created;
      });
    }
  }
  return troubles;
}
