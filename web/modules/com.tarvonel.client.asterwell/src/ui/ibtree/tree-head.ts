import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { MenuButton } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { Button, Container, type ContainerOptions } from "#toolkit/toolkit";
import type { TreeFilters } from "./tree-filters.ts";

/** Whose tree it is, and whether all of it is shown. Fires "account" when another customer is chosen, and "options". */
export class TreeHead extends Container {
  static override readonly options: ContainerOptions & Record<string, unknown> = {
    cls: "explorer-tree-head",
    layout: { type: "hbox", align: "center" },
  };

  accountId?: string;
  #accounts?: StoredRecord[];
  #offered?: string;
  readonly #menu = MenuButton.create({
    cls: "explorer-accounts",
    iconCls: "arrow_down",
    iconAlign: "right",
    hidden: true,
  });
  readonly #filter = Button.create({
    text: translate("GRLENS001_TAG124"),
    cls: "explorer-filter",
    iconCls: "icon-filter",
    handler: () => this.fire("options"),
  });

  protected override initialize(): void {
    super.initialize();
    this.add([this.#menu, this.#filter]);
  }

  /** The customer in use, else the first. A sync may bring others, and take this one away. */
  async findAccount(isAfterSync: boolean): Promise<string | undefined> {
    if (isAfterSync || !this.#accounts) this.#accounts = await ask("ASTERWELL.FETCH_TOPLEVEL_ACCOUNTS");
    const isGone = isAfterSync && !this.#accounts.some(({ Id }) => Id === this.accountId);
    if (!this.accountId || isGone) this.accountId = this.#accounts[0]?.Id;
    return this.accountId;
  }

  /** The name of the customer, who may have no machines yet. */
  showAccount(known: StoredRecord[], { launch }: TreeFilters): string {
    const name = String(known.find(({ Id }) => Id === this.accountId)?.["Name"] ?? "");
    this.#menu.setText(name);
    this.#menu.setHidden(!this.#accounts?.length);
    this.#offerAccounts();
    this.#menu.setDisabled(launch !== undefined); // the machines of a work order have one customer
    return name;
  }

  /** The menu may be open: only other customers bring other entries. */
  #offerAccounts(): void {
    const accounts = (this.#accounts ?? []).toSorted((a, b) => String(a["Name"]).localeCompare(String(b["Name"])));
    const offered = JSON.stringify([this.accountId, accounts]);
    if (offered === this.#offered) return;
    this.#offered = offered;
    this.#menu.setMenuItems(accounts.map((account) => this.#entryOf(account)));
    const current = accounts.findIndex(({ Id }) => Id === this.accountId);
    this.#menu.entries[current]?.element.setAttribute("aria-current", "true");
  }

  #entryOf({ Id, Name }: StoredRecord) {
    const isCurrent = Id === this.accountId;
    const handler = () => {
      if (isCurrent) return;
      this.accountId = Id;
      this.fire("account");
    };
    return { text: String(Name), cls: isCurrent ? "dpx-delivery-current-menu-item" : "", handler };
  }

  /** Who misses a machine is to see why. */
  showFilters(filters: TreeFilters): void {
    this.#filter.element.ariaPressed = String(filters.isTicked);
    this.#filter.element.ariaExpanded = String(!filters.isHidden());
  }
}
