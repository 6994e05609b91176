import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { MatchMode } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import {
  leadKeyboard,
  MenuButton,
  searchField,
  textOf,
} from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import {
  Button,
  type Column,
  type Component,
  Container,
  type Defaults,
  define,
  Grid,
  Label,
  type Model,
  Panel,
  Store,
  tellFound,
} from "#toolkit/toolkit";
import type { LaunchMessage } from "../../launch-message.ts";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import { application, type ScreenOptions } from "../screen.ts";
import { type Definition, readDefinition } from "./definition.ts";

/** The only column if the office has configured none. */
const NAME: Column = { text: "Name", dataIndex: "Name" };

/** An arrow, which shows that a tap on the row opens the machine. */
const WAY_ON: Column = {
  width: 40,
  cls: "x-cell-sign",
  renderer: () => Object.assign(document.createElement("span"), { className: "x-disclosure" }),
};

/** Finds machines of the customer whose tree is shown, and opens them in the tree. */
export class IBSearch extends Panel<ScreenOptions> {
  static override readonly options: Defaults<IBSearch> = { ...Panel.options, cls: "explorer-search", layout: "fit" };

  readonly meta!: Metamodel;
  readonly #field = searchField(() => void this.#search());
  readonly #modes = modeButton((mode) => (this.#mode = mode));
  readonly #results = Grid.create({
    cls: "explorer-results",
    columns: [NAME, WAY_ON],
    store: Store.create({}),
    itemHeight: 56,
    sortable: false, // the office has configured the order
    emptyText: translate("GRLENS001_TAG123"),
    ariaLabel: translate("GRLENS001_TAG053"),
  });
  #mode: MatchMode = "contains";
  #definition!: Promise<Definition>;
  #searches = 0;
  /** The customer whose machines are listed. The tree may already be changing to another one. */
  #accountId?: string;

  override initialize(): void {
    super.initialize();
    const items = [
      Label.create({ text: translate("GRLENS001_TAG053") }),
      this.#modes,
      this.#field,
      Button.create({ text: translate("GRLENS001_TAG053"), cls: "x-main-button", handler: () => void this.#search() }),
      Button.create({ text: translate("GRLENS001_TAG098"), ui: "klor-default", handler: () => this.#leave() }),
    ];
    const cls = "dpx-console-titlebar explorer-search-bar";
    this.add([
      Container.create({ docked: "top", cls, layout: { type: "hbox", align: "center" }, items }),
      this.#results,
    ]);
    leadKeyboard(this, this.#field, this.#results);
    this.element.addEventListener("keydown", (event) => this.#leaveByKey(event));
    this.#results.on("select", (_: Component, machine: Model) => this.#open(String(machine.get("Id"))));
  }

  /** Starts with all of the customer's machines. */
  handleFocus(): void {
    this.#results.getStore()!.removeAll();
    this.reSetScreen();
    this.#definition = readDefinition(this.meta);
    void this.#search();
  }

  reSetScreen(): void {
    this.#field.setValue("");
  }

  /**
   * The technician can go on typing meanwhile. Only the results of the latest search are shown, even if an earlier one answers
   * last.
   */
  async #search(): Promise<void> {
    const search = ++this.#searches;
    this.#results.setMasked({});
    try {
      const text = textOf(this.#field);
      const { columns, ...definition } = await this.#definition;
      const { accountId } = this.meta;
      const question = { ...definition, text, searchCondition: this.#mode, accountDetail: accountId };
      const machines = await ask("ASTERWELL.SEACH_INSTALLBASE", question);
      if (search !== this.#searches) return;
      this.#accountId = accountId;
      this.#results.setColumns([...(columns.length > 0 ? columns : [NAME]), WAY_ON]);
      this.#results.getStore()!.loadData(machines);
      tellFound(this, machines.length);
    } finally {
      if (search === this.#searches) this.#results.setMasked(false);
    }
  }

  #open(id: string): void {
    const message: LaunchMessage = {
      action: "VIEW",
      recordIds: [id],
      object: objectOf("IB"),
      accountId: this.#accountId,
      focused: true,
    };
    application().setPendingMessage(message);
    application().announce(message);
    this.#leave();
  }

  /** In a field with text, the Escape key only clears the text. */
  #leaveByKey({ key, target, defaultPrevented }: KeyboardEvent): void {
    const isForText = target === this.#field.__input && textOf(this.#field) !== "";
    if (key === "Escape" && !defaultPrevented && !isForText) this.#leave();
  }

  #leave(): void {
    this.#searches++; // results that arrive from here on are ignored
    application().getRootContainer().handleNavigateBack();
  }
}

/** Chooses how the text is compared. The choice is kept for later searches. */
function modeButton(choose: (mode: MatchMode) => void): MenuButton {
  const modes: [MatchMode, string][] = [
    ["contains", translate("GRLENS001_TAG118")],
    ["sw", translate("GRLENS001_TAG115")],
    ["eq", translate("GRLENS001_TAG117")],
    ["ew", translate("GRLENS001_TAG116")],
  ];
  const button = MenuButton.create({
    text: modes[0]![1],
    iconCls: "arrow_down",
    iconAlign: "right",
    menuItems: modes.map(([mode, text]) => ({
      text,
      handler: () => {
        button.setText(text);
        choose(mode);
      },
    })),
  });
  return button;
}

define("com.tarvonel.client.asterwell.ibSearch.IBSearch", "asterwell.ibSearch", IBSearch);
