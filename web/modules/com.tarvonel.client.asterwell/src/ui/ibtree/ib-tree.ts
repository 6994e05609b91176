import { type Event, News } from "#lib/api";
import { KLOR, packageName } from "#lib/utils";
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import type { NodeType, StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import {
  explorerSync,
  type SyncStatus,
  type SyncType,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { confirm } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { define } from "#toolkit/toolkit";
import type { LaunchMessage } from "../../launch-message.ts";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import type { HomeFocus } from "../root/root.ts";
import { application } from "../screen.ts";
import { TreeChanges } from "./changes.ts";
import { afterHostSyncs } from "./host-syncs.ts";
import { InstalledBase } from "./installed-base.ts";
import { type IBNode, nodeOf } from "./node.ts";
import { NodeView } from "./node-view.ts";
import { TreeChoice, type Wish } from "./tree-choice.ts";
import { TreeFilters } from "./tree-filters.ts";
import { TreeHead } from "./tree-head.ts";
import { TreeMembers } from "./tree-members.ts";
import { TreeReader } from "./tree-reader.ts";

/** After these syncs the device may have other records. */
const CHANGING: (SyncType | undefined)[] = ["initial", "reset", "ib", "purge", "incremental", "insert_local_records"];

/**
 * A customer's places and machines. Fires "node_selected" (node) when another node is chosen, or the chosen record may have
 * changed, "node_loaded" (rows) when the parts of a machine have been read, "node_deleted" (id) when the technician has
 * deleted one, and "reset" when none is chosen any more.
 */
export class IBTree extends TreeMembers {
  static override readonly options = { cls: "explorer-tree", layout: "vbox" as const };

  readonly meta!: Metamodel;
  /** Where others find nodes, and change them. */
  readonly installedBase = new InstalledBase();
  readonly changes = new TreeChanges(this);
  readonly head = TreeHead.create();
  readonly filters = TreeFilters.create();
  readonly view = NodeView.create({ installedBase: this.installedBase });
  readonly #reader = new TreeReader(this.installedBase, {
    isOpen: (node) => this.view.isExpanded(node),
    filters: () => this.filters.expressions,
  });
  readonly #choice = new TreeChoice(this, this.view, this.#reader);
  /** Only the tree that was asked for last is shown. */
  #latestLoad = 0;
  #latestMessage?: LaunchMessage;
  #runningActions = 0;

  protected override initialize(): void {
    super.initialize();
    this.add([this.head, this.filters, this.view]);
    this.installedBase.on("change", () => this.view.showNodes());
    this.installedBase.on("loaded", (parts: IBNode[]) => {
      const rows = parts.map(({ id: Id, text: Name }) => ({ Id, Name }));
      this.fire("node_loaded", rows);
    });
    // closed again, it can be tried once more
    this.view.on("afteritemexpand", (node: IBNode) => this.loadParts(node).catch(() => this.view.collapseNode(node)));
    this.view.on("move", async (node: IBNode, target: IBNode) => {
      await this.changes.move(node, target);
      this.view.expandNode(target);
    });
    this.head.on("account", () => void this.#load("first place"));
    this.head.on("customer", () => this.#choice.chooseCustomer());
    this.head.on("options", () => this.toggleOptions());
    this.filters.on("change", () => this.#followFilters());
    this.meta.bind("MODEL.UPDATE", () => this.filters.offer(this.meta.filters, this.meta.state.filters));
    this.#followOthers();
  }

  #followOthers(): void {
    const client = KLOR.getClient();
    client.bind("EXTERNAL_MESSAGE", ({ data }: Event<LaunchMessage>) => void this.#follow(data!));
    client.bind("CLEAR_FILTERS_MESSAGE", () => this.#clearFilters());
    explorerSync().bind("SYNC.STATUS", ({ data }: Event<SyncStatus>) => this.#followSync(data!));
    afterHostSyncs((hasNewConfiguration) => {
      if (hasNewConfiguration) void this.meta.refresh();
      this.#followSync({ type: "complete", syncType: "incremental" });
    });
  }

  refreshContent(focus?: HomeFocus): void {
    if (focus?.type === "sync_complete") return; // the tree follows syncs by itself
    if (!focus) return void this.#load();
    const message = application().getPendingMessage();
    void (message?.recordIds ? this.#follow(message) : this.#load("first place"));
  }

  /** After a screen that had the keyboard. */
  takeKeyboard(): void {
    this.view.focusChoice();
  }

  getSelectedNode(): IBNode | undefined {
    return this.installedBase.find(this.#choice.node?.id);
  }

  /** What actions are meant for: the chosen node, and the customer as long as none is chosen. */
  getTarget(): IBNode | undefined {
    return this.#choice.node ? this.getSelectedNode() : this.#customer;
  }

  /** A node and all that it stands in, up to the customer. */
  pathOf(node: IBNode): IBNode[] {
    const path = this.installedBase.pathOf(node);
    return this.#customer && node.nodeType !== "ACCOUNT" ? [...path, this.#customer] : path;
  }

  /** Stands above the whole tree, which doesn't show it. */
  get #customer(): IBNode | undefined {
    const { accountId } = this.meta;
    return accountId ? nodeOf({ Id: accountId }, "ACCOUNT") : undefined;
  }

  /** Does something with the target. Until that has ended, Ferrodesk leads nobody to another customer. */
  async runOnTarget(run: (node: IBNode) => unknown): Promise<void> {
    const node = this.getTarget();
    if (!node) return; // a sync may have taken it away while the menu was open
    this.#runningActions++;
    try {
      await run(node);
    } finally {
      this.#runningActions--;
    }
  }

  /** Reads what a machine is made of, once. */
  loadParts(machine: IBNode): Promise<void> {
    return this.#reader.fill(machine);
  }

  nodeFor(record: StoredRecord, nodeType: NodeType): IBNode {
    return this.#reader.nodeFor(record, nodeType);
  }

  /** Marks machines whose new parts lack a value. */
  markIncomplete(): Promise<void> {
    return this.#reader.findIncomplete();
  }

  /** Finds a record wherever it is, and chooses it. False when the tree can't show it. */
  async selectTreeNode(recordId: string): Promise<boolean> {
    const node = await this.#reader.find(recordId);
    return node !== undefined && this.view.selectNode(node);
  }

  /** Chooses a copy with what it is made of in sight. Its original closes, so that the two stand next to each other. */
  async selectCopy(copy: IBNode, original: IBNode): Promise<void> {
    this.view.collapseNode(original);
    this.view.expandNode(copy);
    await this.selectTreeNode(copy.id);
  }

  /** What the technician adds or moves stays in sight, also while a work order's machines are shown alone. */
  showAlso(recordIds: string[]): void {
    const { shownAlone } = this.filters;
    shownAlone?.recordIds.push(...recordIds);
    this.view.narrowTo(shownAlone?.recordIds);
  }

  /** Shows the records from which the explorer was opened, or that its own search has found. */
  async #follow(message: LaunchMessage): Promise<void> {
    const { action, recordIds, accountId, object, sourceRecordName } = message;
    if (action === "SYNC" || !recordIds) return;
    const isFromFerrodesk = !application().isAppEmbedded() && !message.focused;
    this.#latestMessage = message;
    if (isFromFerrodesk) await this.workEnds();
    if (message !== this.#latestMessage) return;
    const root = application().getRootContainer();
    application().emptyPendingMessage();
    if (isFromFerrodesk && root.currentView === root.ibSearch) root.handleNavigateBack();
    if (!accountId) {
      if (isFromFerrodesk) application().getAppFocus();
      application().showQuickMessage("error", translate("GRLENS001_TAG119"));
      if (!this.head.accountId) await this.#load();
      return;
    }
    if (isFromFerrodesk) this.filters.removeOrders();
    this.filters.clear();
    this.head.accountId = accountId;
    const isOrder = object === packageName("Service_Order__c");
    if (isOrder && sourceRecordName) this.filters.tickOrder(sourceRecordName, { accountId, recordIds: [...recordIds] });
    // an order without machines leads to its customer
    await this.#load(isOrder && !sourceRecordName ? "first place" : { recordIds, tellsOfMissing: true });
  }

  /** Ends when no action runs and no popup is open: what they lead to is meant for the record that is shown. */
  async workEnds(isOtherwiseBusy = () => false): Promise<void> {
    const isAtWork = () => this.#runningActions > 0 || document.querySelector(".x-floating") !== null;
    while (isAtWork() || isOtherwiseBusy()) await new Promise((pass) => setTimeout(pass, 100));
  }

  /** A work order's machines may be another customer's. */
  #followFilters(): void {
    const { shownAlone } = this.filters;
    if (shownAlone) this.head.accountId = shownAlone.accountId;
    void this.#load(shownAlone && { recordIds: shownAlone.recordIds });
  }

  #clearFilters(): void {
    if (!this.filters.isTicked) return;
    this.filters.clear();
    void this.#load();
  }

  #followSync({ type, syncType, recordId, valid }: SyncStatus): void {
    if (type === "recordstatus") this.installedBase.mark(recordId!, !valid);
    // a data sync removes records before its end
    const mayShowRemoved = type === "canceled" && syncType === "incremental" && this.installedBase.top.length > 0;
    if (!mayShowRemoved && (type !== "complete" || !CHANGING.includes(syncType))) return;
    if (syncType === "initial") this.head.accountId = undefined;
    if (syncType === "purge" || syncType === "reset") this.filters.removeOrders();
    void this.readAnew();
  }

  /** The technician waits for another tree. Without a wish the choice stays. */
  async #load(wish?: Wish): Promise<void> {
    if (wish) this.#choice.wishFor(wish);
    application().blockUI();
    try {
      await this.#read(false);
    } finally {
      application().unblockUI();
    }
  }

  /** Records have changed, and the technician goes on working meanwhile. */
  async readAnew(): Promise<void> {
    this.#choice.followSync();
    await this.#read(true);
  }

  async #read(isAfterSync: boolean): Promise<void> {
    const load = ++this.#latestLoad;
    const isLatest = () => load === this.#latestLoad;
    try {
      const { revision } = this.installedBase;
      const accountId = await this.head.findAccount(isAfterSync);
      this.view.renewIds(currentIdOf);
      const { top, records } = await this.#reader.read(accountId);
      if (!isLatest()) return;
      // what the technician has changed meanwhile may be missing in what was read
      if (revision !== this.installedBase.revision) return await this.#read(isAfterSync);
      const wasOpen = this.view.isChoiceOpen;
      const shownAlone = this.filters.shownAlone?.recordIds.map(currentIdOf);
      this.view.setEmptyText(translate("GRLENS001_TAG123")); // not before one knows
      // a tree comes with its customer: new records are made for that one
      this.view.keepChoiceInSight(() => {
        this.installedBase.replace(top, records.transients);
        this.view.narrowTo(shownAlone);
      });
      this.#tellAccount(accountId);
      this.view.setAriaLabel(this.head.showAccount(records.accounts));
      this.head.showFilters(this.filters);
      this.lockAccount();
      for (const id of shownAlone ?? []) await this.#reader.find(id);
      await this.#reader.findIncomplete();
      if (isLatest()) await this.#choice.settle(isLatest, { wasOpen, isAfterSync });
    } catch (reason) {
      // what can't be read now isn't gone: the tree stays as it is
      KLOR.getLoggingService().getLogger("IBTREE").error(reason);
      const isMissed = !isAfterSync || this.installedBase.top.length === 0;
      if (isMissed && isLatest()) void this.#offerRetry();
    }
  }

  /** An empty tree would look as if the customer had nothing. */
  async #offerRetry(): Promise<void> {
    const isWanted = await confirm({
      title: translate("GRLENS001_TAG057"),
      message: translateWords("The installed products could not be read."),
      yes: translateWords("Retry"),
      no: translate("GRLENS001_TAG098"),
    });
    if (isWanted) await this.#load();
  }

  /** The search looks among the machines of this customer. */
  #tellAccount(accountId?: string): void {
    if (accountId === this.meta.accountId) return;
    this.meta.accountId = accountId;
    KLOR.getClient().triggerEvent(new News("ACCOUNT_ID_MESSAGE", this, { accountId }));
  }
}

define("com.tarvonel.client.asterwell.ibtree.IBTree", "asterwell.ibtree", IBTree);
