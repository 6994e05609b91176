import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { MenuButton } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { Button, Container, type Defaults } from "#toolkit/toolkit";
import { textOf } from "./node.ts";
import type { TreeFilters } from "./tree-filters.ts";

/** Fires "open" before its menu opens. The entries are only created then, since there may be thousands. */
class AccountsButton extends MenuButton {
  override onTap(event: Event): boolean {
    this.fire("open");
    return super.onTap(event);
  }
}

/**
 * Shows whose tree it is, and whether it is filtered. Fires "account" when another customer is chosen, "customer" when the
 * current one is chosen again, and "options".
 */
export class TreeHead extends Container {
  static override readonly options: Defaults<TreeHead> = {
    ...Container.options,
    cls: "explorer-tree-head",
    layout: { type: "hbox", align: "center" },
  };

  accountId?: string;
  #accounts?: StoredRecord[];
  #offered?: string;
  readonly #menu = AccountsButton.create({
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

  override initialize(): void {
    super.initialize();
    this.add([this.#menu, this.#filter]);
    this.#menu.on("open", () => this.#offerAccounts());
  }

  /** The current customer, or else the first one. A sync may add customers, and remove the current one. */
  async findAccount(isAfterSync: boolean): Promise<string | undefined> {
    const wasListed = this.#isListed;
    if (isAfterSync || !this.#accounts) this.#accounts = await ask("ASTERWELL.FETCH_TOPLEVEL_ACCOUNTS");
    this.accountId &&= currentIdOf(this.accountId); // a sync may have given a new customer another id
    const isGone = isAfterSync && wasListed && !this.#isListed;
    if (!this.accountId || isGone) this.accountId = this.#accounts[0]?.Id;
    return this.accountId;
  }

  /**
   * Whether the customer is in the menu. Customers whose machines are all part of somebody else's aren't, but can still be
   * shown.
   */
  get #isListed(): boolean {
    return this.#accounts?.some(({ Id }) => Id === this.accountId) ?? false;
  }

  /** Shows the customer's name, even if they have no machines yet. Returns the name. */
  showAccount(known: StoredRecord[]): string {
    const account = known.find(({ Id }) => Id === this.accountId);
    const name = account ? nameOf(account) : "";
    this.#menu.setText(name);
    this.#menu.setHidden(!this.#accounts?.length);
    if (!this.#menu.getMenu().isHidden()) this.#offerAccounts();
    return name;
  }

  /** Locks the choice of a customer while only some of the customer's nodes are shown. */
  lockAccount(isLocked: boolean): void {
    this.#menu.setDisabled(isLocked);
  }

  /** Creates the entries again only if the customers have changed, since a sync may end while the menu is open. */
  #offerAccounts(): void {
    const accounts = (this.#accounts ?? []).toSorted(byName);
    const offered = JSON.stringify([this.accountId, accounts]);
    if (offered === this.#offered) return;
    this.#offered = offered;
    this.#menu.setMenuItems(accounts.map((account) => this.#entryOf(account)));
    const current = accounts.findIndex(({ Id }) => Id === this.accountId);
    this.#menu.__entries[current]?.element.setAttribute("aria-current", "true");
  }

  #entryOf(account: StoredRecord) {
    const { Id } = account;
    const isCurrent = Id === this.accountId;
    const handler = () => {
      this.accountId = Id;
      this.fire(isCurrent ? "customer" : "account");
    };
    return { text: nameOf(account), cls: isCurrent ? "dpx-delivery-current-menu-item" : "", handler };
  }

  /** Shows on the button whether a filter is on, so that the technician knows why a machine is missing. */
  showFilters(filters: TreeFilters): void {
    this.#filter.element.ariaPressed = String(filters.isTicked);
    this.#filter.element.ariaExpanded = String(!filters.isHidden());
  }
}

/** Customers without a name, which the office has hidden or deleted, come last. */
function byName(a: StoredRecord, b: StoredRecord): number {
  return Number(!a.Name) - Number(!b.Name) || nameOf(a).localeCompare(nameOf(b));
}

function nameOf({ Id, Name }: StoredRecord): string {
  return textOf(Id, Name, "ACCOUNT");
}
