/*
 * Turns the toolbar entries that modules configure into items that the console's menu can show and
 * run. `initialize` renames each entry's settings, and puts a function in place of a handler that
 * is only a class name. That function calls `eventHandler` on an instance made once for the entry,
 * which the item also carries as `processor`. The processor's `translateMenuItem` then overwrites
 * the item's texts in place.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { translate } from "#toolkit/core/texts";
import type { Application } from "./impl/application.ts";

interface Translatable {
  module: string;
  tag: string;
  text: string;
}

/** An entry that a module adds to the console's toolbar menu. */
export interface ToolbarItem {
  title?: string;
  "icon-class"?: string;
  /** A function, or the name of a class derived from `AbstractConsoleToolbarMenuItem`. */
  handler?: string | (() => void);
  [setting: string]: unknown;
}

const TRANSLATED = ["title", "tooltip", "text", "displayText", "path"];

/** Handles the tap on its entry. */
export class AbstractConsoleToolbarMenuItem extends BaseObject {
  eventHandler(_data: { application?: Application }): void {}

  /** Translates the entry's texts into the technician's language. */
  translateMenuItem(_toolbar: unknown, item: Record<string, unknown>, callback: () => void): void {
    for (const name of TRANSLATED) {
      const value = item[name] as Translatable | string | undefined;
      // Strings are left alone, so a second call on the same item changes nothing.
      if (value && typeof value === "object") item[name] = name === "path" ? pathOf(value) : textOf(value);
    }
    callback();
  }
}

function textOf({ module, tag, text }: Translatable): string {
  return translate(`${module}.${tag}`, text);
}

/**
 * Pairs tags and default texts by position: tag "A/B" with text "New/Record" looks up A with "New"
 * and B with "Record". A tag without a counterpart gets an empty default.
 */
function pathOf({ module, tag, text }: Translatable): string {
  const texts = text.split("/");
  return tag
    .split("/")
    .map((part, index) => textOf({ module, tag: part, text: texts[index] ?? "" }))
    .join("/");
}

/** Collects the toolbar entries of all modules. */
export class ConsoleToolbarNameInstance extends BaseObject {
  readonly #items: Record<string, unknown>[] = [];
  #application?: Application;

  initialize(
    _name: string,
    configurations: { data: ToolbarItem[] }[],
    { application }: { application?: Application } = {},
  ): this {
    // The first application found is kept by later calls, while their entries are added to the
    // earlier ones.
    this.#application ??= application ?? KLOR.getCurrentApplication<Application>();
    this.#items.push(...configurations.flatMap(({ data }) => data.map((item) => this.#entryOf(item))));
    return this;
  }

  #entryOf({ title, "icon-class": iconCls, handler, ...others }: ToolbarItem): Record<string, unknown> {
    // Other settings come last, so an entry's own `text` wins over its `title`.
    const entry = { ...(title && { text: title }), ...(iconCls && { iconCls }), ...others };
    if (typeof handler !== "string") return { ...entry, handler };
    const processor = KLOR.create<AbstractConsoleToolbarMenuItem>(handler);
    return { ...entry, processor, handler: () => processor.eventHandler({ application: this.#application }) };
  }

  getMenuConfigItems(): Record<string, unknown>[] {
    return this.#items;
  }
}

const engine = KLOR.Package("com.tarvonel.client.dpxconsole.engine");
engine.Class("AbstractConsoleToolbarMenuItem", AbstractConsoleToolbarMenuItem);
engine.Class("ConsoleToolbarNameInstance", ConsoleToolbarNameInstance);
