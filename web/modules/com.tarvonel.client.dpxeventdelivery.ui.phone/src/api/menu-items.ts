/** The calendar's menu. Modules declare its entries under "CALENDAR_MENU_ITEMS". */
import { BaseObject } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import type { CalendarView } from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { AbstractNamedInstance, type InstanceConfiguration } from "#modules/com.tarvonel.client.runtime/src/api";
import type { ItemSettings } from "#toolkit/toolkit";

/** A finished text, or one to translate. */
type Label = string | { module: string; tag: string; text: string };

interface MenuItem {
  /** The widget's type. */
  type: string;
  title?: Label;
  /**
   * Wins over title when both are set, because title is read only if this is null or undefined.
   */
  html?: Label;
  /** The class that handles the tap. */
  handler?: string;
  /** The lowest comes first. */
  priority?: number | string;
  /**
   * Goes to the widget unchanged, as priority does, by which the day view sorts.
   */
  [setting: string]: unknown;
}

interface Params {
  view: CalendarView;
}

/**
 * What buildItem needs of a handler class. Only eventHandler is required.
 */
interface MenuItemHandler {
  eventHandler(params: Params): void;
  initializeHandler?(view: CalendarView): void;
}

/**
 * Turns the entries into widget settings once, in initialize, and hands out that same list
 * afterwards. Until then the list is empty.
 */
export class CalendarMenuNameInstance extends AbstractNamedInstance<MenuItem, Params> {
  #items: ItemSettings[] = [];

  override initialize(_name: string, configurations: readonly InstanceConfiguration<MenuItem>[], params: Params): this {
    // Keeps the order in which the modules and their entries come; sorting by priority is left to
    // the caller.
    this.#items = configurations.flatMap(({ data }) => data.map((item) => buildItem(item, params)));
    return this;
  }

  getMenuConfigItems(): ItemSettings[] {
    return this.#items;
  }
}

/**
 * Spreads the remaining settings first, so that xtype and text win over settings of the same name.
 * An entry without a handler becomes a widget that doesn't react to taps through this menu.
 */
function buildItem({ type, title, html, handler, ...settings }: MenuItem, params: Params): ItemSettings {
  const item: ItemSettings = { ...settings, xtype: type, text: translate(html ?? title) };
  if (!handler) return item;
  // Created with the menu and not on the tap: one instance for each entry, which can prepare
  // itself for the view and keep state between taps.
  const answer = KLOR.create<MenuItemHandler>(handler);
  answer.initializeHandler?.(params.view);
  return { ...item, handler: () => answer.eventHandler(params) };
}

/**
 * Returns a plain string as it is. Any other label is looked up in its module's dictionary; its
 * own text serves if there is no translation service or the lookup gives null or undefined.
 */
function translate(label: Label = ""): string {
  if (typeof label === "string") return label;
  const service = KLOR.getClient().getServiceInstance("com.tarvonel.client.translation");
  return service?.getDictionary(label.module).T(label.tag, label.text) ?? label.text;
}

/** Handles taps on an entry. */
export class AbstractCalendarMenuItem extends BaseObject implements MenuItemHandler {
  eventHandler(_params: Params): void {}
  /** Called once for each calendar whose menu has the entry. */
  initializeHandler(_view: CalendarView): void {}
}

/** Opens the page that the org has chosen for new events. */
export class CreateEvent extends AbstractCalendarMenuItem {
  override eventHandler({ view }: Params): void {
    void this.#open(view);
  }

  /**
   * A null answer, an empty list and a row without a process id all end in the error message, and
   * the calendar stays open.
   */
  async #open(view: CalendarView): Promise<void> {
    const processes = request(view.deliveryEngine, "DPXEVENTDELIVERY.GET_FIRST_EVENT_PROCESS");
    const answer = await withFallback(processes, () => null);
    const process = answer?.data[0]?.process_unique_id;
    if (process) {
      // Set before the app changes, as editEvent does with "edit".
      view.__state = "create";
      view.changeConsoleApp({ app: "dpxdelivery", view: "edit", options: { KLOR_processId: process } });
      return;
    }
    const message = translate({
      module: "IPAD",
      tag: "DPXDELIVERY.TAG0020",
      text: "An edit process is not associated with this record.",
    });
    view.__application.notifyApplicationError({ message });
  }
}

/**
 * An entry's handler is the package followed by the class, so renaming either breaks the entries
 * that refer to it.
 */
const api = KLOR.Package("com.tarvonel.client.dpxeventdelivery.ui.phone.api");
api.Class("CalendarMenuNameInstance", CalendarMenuNameInstance);
api.Class("AbstractCalendarMenuItem", AbstractCalendarMenuItem);
api.Class("CreateEvent", CreateEvent);
