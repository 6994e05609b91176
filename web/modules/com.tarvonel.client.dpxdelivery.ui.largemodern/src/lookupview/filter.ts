import type { LookupFilter } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { DropDownOptions } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type { KLORCheckboxField } from "#modules/com.tarvonel.client.ui.components.modern/src/form";
import { translatePageWords } from "#toolkit/core/texts";
import { type Accessors, type Defaults, define, type ItemSettings } from "#toolkit/toolkit";
import { DPXMenuButton } from "../api/menu-buttons.ts";

interface FilterSettings {
  /** Whether the menu has a check box for the condition that depends on another field of the page. */
  showOverrideContext?: boolean;
  /** Whether the technician may switch that condition off. */
  allowOverrideContext?: boolean;
  contextLabel?: string;
  advancedFilters?: LookupFilter[];
}

export interface FilterOptions extends DropDownOptions, FilterSettings {}

const CONTEXT = "contextCheckBox";
const FILTER = "advancedFilterCb_";

/**
 * The menu with a lookup's filters: the condition that depends on another field of the page, and the lookup's own ones. Fires
 * "applyFilter" when the technician applies the changes. If the menu is closed in another way, they are undone.
 */
export interface Filter extends Accessors<FilterSettings> {}
export class Filter extends DPXMenuButton<FilterOptions> {
  static override readonly options: Defaults<Filter> = {
    ...DPXMenuButton.options,
    menuCls: "dpx-filter-menu",
    menuPosition: "tr-tr?",
    iconCls: "icon-filter",
    showOverrideContext: true,
    allowOverrideContext: true,
    contextLabel: "Override context",
    advancedFilters: [],
  };

  #isApplied = false;
  /** What was checked when the menu opened. */
  #checkedBefore = new Map<string, boolean>();

  override initialize(): void {
    super.initialize();
    this.#buildMenu(this.getAdvancedFilters() ?? []);
  }

  protected updateAdvancedFilters(filters: LookupFilter[] | null, old?: LookupFilter[] | null): void {
    if (old) this.#buildMenu(filters ?? []);
  }

  /** Without a check box, the condition always applies. */
  getContextLookupChecked(): boolean {
    return this.#box(CONTEXT)?.isChecked() ?? true;
  }

  /** The keys of the filters that are switched on. Returns nothing if the lookup has no filters. */
  getFiltersToQuery(): string[] | undefined {
    const filters = this.getAdvancedFilters() ?? [];
    if (filters.length === 0) return undefined;
    const isOn = ({ defaultOn }: LookupFilter, position: number) =>
      this.#box(`${FILTER}${position}`)?.isChecked() ?? isSet(defaultOn);
    return filters.filter(isOn).map(({ key }) => key);
  }

  /** Boxes keep their ticks, by position in the list. */
  #buildMenu(filters: LookupFilter[]): void {
    const chosen = this.getFiltersToQuery() ?? [];
    const boxes = filters.map(({ key, filterName, allowOverride }, position) =>
      checkBox(`${FILTER}${position}`, filterName, chosen.includes(key), isSet(allowOverride)),
    );
    if (this.getShowOverrideContext()) {
      const mayChange = this.getAllowOverrideContext() === true;
      boxes.unshift(checkBox(CONTEXT, this.getContextLabel()!, this.getContextLookupChecked(), mayChange));
    }
    this.setHidden(boxes.length === 0);
    this.setMenuItems(boxes.length === 0 ? [] : [...boxes, this.#applyButton()]);
  }

  #applyButton(): ItemSettings {
    return {
      xtype: "klor.button",
      itemId: "applyButton",
      cls: "x-main-button",
      text: translatePageWords("Apply"),
      handler: () => {
        this.#isApplied = true;
        this.getMenu().hide();
        this.fire("applyFilter");
      },
    };
  }

  override onShowHandler(): void {
    this.#isApplied = false;
    this.#checkedBefore = new Map(this.#boxes.map((box) => [box.getItemId()!, box.isChecked()]));
  }

  override onHideHandler(): void {
    if (this.#isApplied) return;
    for (const box of this.#boxes) box.setChecked(this.#checkedBefore.get(box.getItemId()!) ?? box.isChecked());
  }

  get #boxes(): KLORCheckboxField[] {
    return this.getMenu().query("klor.field.checkbox");
  }

  #box(itemId: string): KLORCheckboxField | undefined {
    return this.#boxes.find((box) => box.getItemId() === itemId);
  }
}

function checkBox(itemId: string, label: string, checked: boolean, mayChange: boolean): ItemSettings {
  return { xtype: "klor.field.checkbox", itemId, label, labelAlign: "right", checked, readOnly: !mayChange };
}

function isSet(flag: string | boolean): boolean {
  return flag === true || flag === "true";
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.lookupview.Filter", "dpx.delivery.lookupfilter", Filter);
