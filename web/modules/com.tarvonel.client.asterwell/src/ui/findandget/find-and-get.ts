import { withFallback } from "#lib/utils";
import { ask, askAny } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { isFerrodeskThere } from "#modules/com.tarvonel.client.asterwell.offline.model/src/ferrodesk";
import { objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { FoundOnline, Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import {
  type FoundRecords,
  fillByText,
  foundRecordsOf,
  leadKeyboard,
  MenuButton,
  searchField,
  textOf,
} from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { Button, Container, type Defaults, define, Label, Panel, Store, TitleBar } from "#toolkit/toolkit";
import { isFilled } from "../../app/first-screen.ts";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import type { FindAndGetFocus } from "../root/root.ts";
import { application, type ScreenOptions } from "../screen.ts";
import { MachineGrid } from "./machine-grid.ts";

/** Finds machines in the org, and fetches those that the technician wants on the device. */
export class FindAndGet extends Panel<ScreenOptions> {
  static override readonly options: Defaults<FindAndGet> = { ...Panel.options, cls: "explorer-search", layout: "fit" };

  readonly meta!: Metamodel;
  #syncType: FindAndGetFocus["syncType"] = "ib";
  /** Places whose machines are searched for, instead of a text. */
  #places?: string[];
  #finds = 0;
  readonly #back = Button.create({
    iconCls: "icon-chevron-left",
    ariaLabel: translate("IPAD008_TAG003", "Back"),
    ui: "klor-default",
    handler: () => application().getRootContainer().handleNavigateBack(),
  });
  readonly #text = searchField(() => void this.#findText());
  readonly #count = Label.create({ flex: 1 });
  readonly #grid = MachineGrid.create({
    store: Store.create(),
    cls: "explorer-results",
    itemHeight: 56,
    ariaLabel: translate("GRLENS001_TAG027"),
    checkAllLabel: translateWords("Select all"), // some customers have hundreds
  });
  /** The request that finds machines, without "ASTERWELL." in front. */
  #kind = "FIND_BY_IB";
  readonly #fill = fillByText(this.#grid, (text) => this.#askOrg(text));

  override initialize(): void {
    super.initialize();
    const title = translate("GRLENS001_TAG027");
    const bar = TitleBar.create({ cls: "dpx-console-titlebar explorer-title", title, docked: "top" });
    bar.add(this.#back);
    const tools = Container.create({ cls: "dpx-search-bar", layout: { type: "hbox", align: "center" }, docked: "top" });
    const get = Button.create({
      text: translate("GRLENS001_TAG038"),
      cls: "x-main-button",
      disabled: true,
      handler: () => void this.getIBs(),
    });
    this.#grid.on("selectionchange", () => get.setDisabled(this.#grid.getSelectionCount() === 0));
    tools.add([this.#text, this.#createFindButton(), this.#count, get]);
    this.add([bar, tools, this.#grid]);
    leadKeyboard(this, this.#text, this.#grid);
  }

  /** The org can't be searched by template or product yet, so these entries are disabled. */
  #createFindButton(): Container {
    const find = { text: translate("GRLENS001_TAG035"), handler: () => void this.#findText() };
    const others = [translate("GRLENS001_TAG036"), translate("GRLENS001_TAG037")];
    const menuItems = [find, ...others.map((text) => ({ text, disabled: true }))];
    const more = MenuButton.create({
      iconCls: "arrow_down",
      ariaLabel: translateWords("Other ways to find"),
      menuItems,
    });
    return Container.create({ cls: "x-button-set", layout: "hbox", items: [Button.create(find), more] });
  }

  /** On a device without data, starts with the machines of the technician's work orders, if these are known. */
  handleFocus(focus?: FindAndGetFocus | null): void {
    const syncType = focus?.syncType ?? "ib";
    this.#syncType = syncType;
    this.#back.setHidden(!application().getRootContainer().canNavigateBack);
    this.#grid.getStore()!.loadData([]);
    this.#count.setText("");
    void this.#showColumns();
    if (syncType !== "ib") void this.findFDIBs();
  }

  /** Finds the machines at the places of Ferrodesk's work orders. */
  async findFDIBs(): Promise<void> {
    application().blockUI();
    const places = await withFallback(ask("ASTERWELL.GET_FD_TOP_LEVEL_IBS"), () => undefined);
    application().unblockUI();
    const isAutomatic = places !== undefined && (await isFerrodeskThere());
    if (places?.length && !(await this.find("", "FIND_BY_IB", places, true))) return;
    const isInSight = application().getRootContainer().currentView === this;
    if (isAutomatic && isInSight) void this.#startSync();
  }

  #findText(): Promise<boolean> {
    return this.find(textOf(this.#text));
  }

  /** Shows the machines that match the text, or that are at the given places. Returns false if the org hasn't answered. */
  async find(text: string, kind?: string | null, places?: string[] | null, selectsAll?: boolean): Promise<boolean> {
    this.#kind = kind || "FIND_BY_IB";
    this.#places = places ?? undefined;
    try {
      await this.#fill(text);
      if (selectsAll) this.#grid.select(this.#grid.getStore()!.getRange());
      return true;
    } catch {
      return false; // the technician has cancelled the request
    }
  }

  async #askOrg(text: string): Promise<Values[]> {
    const find = ++this.#finds;
    const { fields, searchFields, fieldsDescribe } = await this.#showColumns();
    const { data, hasMoreRecords } = await new Promise<FoundOnline>((onSearchByIBComplete, onSearchByIBError) => {
      askAny(`ASTERWELL.${this.#kind}`, {
        context: { onSearchByIBComplete, onSearchByIBError },
        text,
        fields,
        searchFields,
        fieldsDescribe,
        locationIds: this.#places,
        everyPage: this.#places !== undefined,
        params: { syncType: this.#syncType },
      });
    });
    const count = `${data.length}${hasMoreRecords ? "+" : ""} ${translateWords("record(s) found.")}`;
    if (find === this.#finds) this.#count.setText(count);
    // other modules' requests answer with labels in place of names
    const labelled = (row: Values) => fields.map((name) => [name, row[fieldsDescribe[name]?.label ?? name]]);
    return data.map((row) => ({ ...Object.fromEntries(labelled(row)), ...row }));
  }

  /** Before the first sync, the device has no describe of machines, so only the name is shown. */
  async #showColumns(): Promise<FoundRecords> {
    const { ibDisplayFields = [], ibSearchFields = [] } = this.meta;
    const found = await foundRecordsOf(objectOf("IB"), ibDisplayFields, ibSearchFields);
    const isKnown = Object.keys(found.fieldsDescribe).length > 1;
    this.#grid.setColumns(isKnown ? found.columns : [{ ...found.columns[0], text: translate("GRLENS001_TAG040") }]);
    return found;
  }

  /** Fetches the ticked machines. */
  async getIBs(): Promise<void> {
    if (this.#grid.getSelectionCount() > 0) await this.#startSync();
  }

  /** An empty device always needs an initial sync, whatever the screen was opened for. */
  async #startSync(): Promise<void> {
    const IBs = this.#grid.getSelections().map((machine) => String(machine.get("Id")));
    const syncType = (await isFilled()) ? this.#syncType : "initial";
    application().getRootContainer().__syncs.startSync(syncType, { IBs });
  }
}

define("com.tarvonel.client.asterwell.findandget.FindAndGet", "asterwell.findandget", FindAndGet);
