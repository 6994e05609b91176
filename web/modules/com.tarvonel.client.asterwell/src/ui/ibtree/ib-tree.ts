import { type Event, News } from "#lib/api";
import { KLOR, packageName } from "#lib/utils";
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import {
  type NodeType,
  objectOf,
  type StoredRecord,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import {
  explorerSync,
  type SyncStatus,
  type SyncType,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { confirm } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { isPopupOpen } from "#toolkit/core/floating";
import { type Defaults, define } from "#toolkit/toolkit";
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

/** The records that the tree can be opened at. */
const IN_TREE = ["IB", "LOCATION", "SUBLOCATION"] as const;
/** Syncs that may change the records on the device. */
const CHANGING: (SyncType | undefined)[] = ["initial", "reset", "ib", "purge", "incremental", "insert_local_records"];

/**
 * A customer's places and machines. Fires "node_selected" (node) when another node is chosen or the chosen record may have
 * changed, "node_loaded" (rows) when a machine's parts have been read, "node_deleted" (id) when the technician has deleted a
 * node, and "reset" when no node is chosen any more.
 */
export class IBTree extends TreeMembers {
  static override readonly options: Defaults<IBTree> = { ...TreeMembers.options, cls: "explorer-tree", layout: "vbox" };

  readonly meta!: Metamodel;
  /** The nodes of the tree, for other screens to find and change. */
  readonly installedBase = new InstalledBase();
  readonly __changes = new TreeChanges(this);
  readonly __head = TreeHead.create();
  readonly filters = TreeFilters.create();
  readonly view = NodeView.create({ installedBase: this.installedBase });
  readonly #reader = new TreeReader(this.installedBase, {
    isOpen: (node) => this.view.isExpanded(node),
    filters: () => this.filters.__expressions,
  });
  readonly __choice = new TreeChoice(this, this.view, this.#reader);
  /** Only the tree that was requested last is shown. */
  #latestLoad = 0;
  #latestMessage?: LaunchMessage;
  #runningActions = 0;

  override initialize(): void {
    super.initialize();
    this.add([this.__head, this.filters, this.view]);
    this.installedBase.on("change", () => this.view.showNodes());
    this.installedBase.on("loaded", (machineId: string) => void this.#tellLoaded(machineId));
    // if the parts can't be read, the machine closes, so that the technician can open it again for another try
    this.view.on("afteritemexpand", (node: IBNode) => this.loadParts(node).catch(() => this.view.collapseNode(node)));
    this.view.on("move", async (node: IBNode, target: IBNode) => {
      await this.__changes.move(node, target);
      this.view.expandNode(target);
    });
    this.__head.on("account", () => void this.#load("first place"));
    this.__head.on("customer", () => this.__choice.chooseCustomer());
    this.__head.on("options", () => this.toggleOptions());
    this.filters.on("change", () => this.#followFilters());
    this.meta.bind("MODEL.UPDATE", () => this.filters.__offer(this.meta.filters, this.meta.state.filters));
    this.#followOthers();
  }

  /** Other modules get the parts with all their fields, of which the tree itself needs few. */
  async #tellLoaded(parentIBId: string): Promise<void> {
    if (!this.hasListener("node_loaded")) return;
    this.fire("node_loaded", await ask("ASTERWELL.GET_MORE_IBS", { parentIBId, filters: this.filters.__expressions }));
  }

  #followOthers(): void {
    const client = KLOR.getClient();
    client.bind("EXTERNAL_MESSAGE", ({ data }: Event) => void this.#follow(KLOR.toObject<LaunchMessage>(data)));
    client.bind("CLEAR_FILTERS_MESSAGE", () => this.#clearFilters());
    explorerSync().bind("SYNC.STATUS", ({ data }: Event<SyncStatus>) => this.#followSync(data!));
    afterHostSyncs((hasNewConfiguration) => {
      if (hasNewConfiguration) void this.meta.refresh();
      this.#followSync({ type: "complete", syncType: "incremental" });
    });
    // the technician may come back from Ferrodesk, and go on with what they have typed there
    window.addEventListener("focus", () => {
      if (!application().isAppEmbedded() && this.installedBase.top.length > 0) this.#showNews();
    });
  }

  refreshContent(focus?: HomeFocus): void {
    if (focus?.type === "sync_complete") return; // the tree follows syncs by itself
    if (!focus?.type) return void this.#load();
    const message = application().getPendingMessage();
    void (message?.recordIds ? this.#follow(message) : this.#load("first place"));
  }

  /** Returns the focus to the tree after another screen had it. */
  takeKeyboard(): void {
    this.view.focusChoice();
  }

  getSelectedNode(): IBNode | undefined {
    return this.installedBase.find(this.__choice.node?.id);
  }

  /** The target of actions: the chosen node, or the customer if none is chosen. */
  getTarget(): IBNode | undefined {
    return this.__choice.node ? this.getSelectedNode() : this.#customer;
  }

  /** A node and everything above it, up to the customer. */
  pathOf(node: IBNode): IBNode[] {
    const path = this.installedBase.pathOf(node);
    return this.#customer && node.nodeType !== "ACCOUNT" ? [...path, this.#customer] : path;
  }

  /** The customer is above the whole tree, which doesn't show them. */
  get #customer(): IBNode | undefined {
    const { accountId } = this.meta;
    return accountId ? nodeOf({ Id: accountId }, "ACCOUNT") : undefined;
  }

  /** Runs an action on the target. Until it has ended, Ferrodesk can't switch the tree to another customer. */
  async runOnTarget(run: (node: IBNode) => unknown): Promise<void> {
    const node = this.getTarget();
    if (!node) return; // a sync may have removed the record while the menu was open
    this.#runningActions++;
    try {
      await run(node);
    } finally {
      this.#runningActions--;
    }
  }

  /** Reads a machine's parts, unless that has been done already. */
  async loadParts(machine: IBNode): Promise<void> {
    return this.#reader.fill(machine);
  }

  nodeFor(record: StoredRecord, nodeType: NodeType): IBNode {
    return this.#reader.nodeFor(record, nodeType);
  }

  /** Marks the machines above new parts that lack a value. */
  async markIncomplete(): Promise<void> {
    return this.#reader.findIncomplete();
  }

  /** Finds a record anywhere in the tree, and chooses it. Returns false if the tree can't show it. */
  async selectTreeNode(recordId: string): Promise<boolean> {
    const node = await this.#reader.find(recordId);
    return node !== undefined && this.view.selectNode(node);
  }

  /** Chooses a copy and shows its parts. The original closes, so that the two are next to each other. */
  async selectCopy(copy: IBNode, original: IBNode): Promise<void> {
    this.view.collapseNode(original);
    this.view.expandNode(copy);
    await this.selectTreeNode(copy.id);
  }

  /** Keeps records visible that the technician adds or moves while only a work order's machines are shown. */
  showAlso(recordIds: string[]): void {
    const { shownAlone } = this.filters;
    shownAlone?.recordIds.push(...recordIds);
    this.view.narrowTo(shownAlone?.recordIds);
  }

  /** Shows the records that the explorer was opened for, or that its own search has found. */
  async #follow(message: LaunchMessage): Promise<void> {
    const { action, recordIds, accountId, sourceRecordName } = message;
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
      if (!this.__head.accountId) await this.#load();
      return;
    }
    if (isFromFerrodesk) this.filters.removeOrders();
    this.filters.clear();
    this.__head.accountId = accountId;
    if (isOrder(message) && sourceRecordName) {
      this.filters.tickOrder(sourceRecordName, { accountId, recordIds: [...recordIds] });
    }
    await this.#load(wishOf(message));
  }

  /** Resolves when no action is running and no popup is open, since these belong to the record that is shown. */
  async workEnds(isOtherwiseBusy = () => false): Promise<void> {
    const isAtWork = () => this.#runningActions > 0 || isPopupOpen();
    while (isAtWork() || isOtherwiseBusy()) await new Promise((pass) => setTimeout(pass, 100));
  }

  /** A work order's machines may belong to another customer. */
  #followFilters(): void {
    const { shownAlone } = this.filters;
    if (shownAlone) this.__head.accountId = shownAlone.accountId;
    void this.#load(shownAlone && { recordIds: shownAlone.recordIds });
  }

  #clearFilters(): void {
    if (!this.filters.isTicked) return;
    this.filters.clear();
    void this.#load();
  }

  #followSync({ type, syncType, recordId, valid }: SyncStatus): void {
    if (type === "recordstatus") this.installedBase.mark(recordId!, !valid);
    // even a cancelled data sync may have removed records
    const mayShowRemoved = type === "canceled" && syncType === "incremental" && this.installedBase.top.length > 0;
    if (!mayShowRemoved && (type !== "complete" || !CHANGING.includes(syncType))) return;
    if (syncType === "initial") this.__head.accountId = undefined;
    if (syncType === "purge" || syncType === "reset") this.filters.removeOrders();
    this.#showNews();
  }

  /** Shows what has changed in the records, but nothing over text that is being typed. */
  #showNews(): void {
    this.__choice.followSync();
    void this.readAnew();
  }

  /** Reads another tree while the technician waits. Without a wish, the choice stays. */
  async #load(wish?: Wish): Promise<void> {
    if (wish) this.__choice.wishFor(wish);
    application().blockUI();
    try {
      await this.#read(false);
    } finally {
      application().unblockUI();
    }
  }

  /** Reads the tree again after records have changed. The technician can go on working meanwhile. */
  async readAnew(): Promise<void> {
    return this.#read(true);
  }

  async #read(isAfterSync: boolean): Promise<void> {
    const load = ++this.#latestLoad;
    const isLatest = () => load === this.#latestLoad;
    try {
      const { revision } = this.installedBase;
      const accountId = await this.__head.findAccount(isAfterSync);
      this.view.renewIds(currentIdOf);
      const { top, records } = await this.#reader.read(accountId);
      if (!isLatest()) return;
      // the tree that was read may lack changes that the technician has made meanwhile
      if (revision !== this.installedBase.revision) return await this.#read(isAfterSync);
      const wasOpen = this.view.isChoiceOpen;
      const shownAlone = this.filters.shownAlone?.recordIds.map(currentIdOf);
      // set only now, since an empty tree means nothing before it has been read
      this.view.setEmptyText(translate("GRLENS001_TAG123"));
      // the customer changes together with the tree, since new records are created for that customer
      this.view.keepChoiceInSight(() => {
        this.installedBase.replace(top, records.transients);
        this.view.narrowTo(shownAlone);
      });
      this.#tellAccount(accountId);
      this.view.setAriaLabel(this.__head.showAccount(records.accounts));
      this.__head.showFilters(this.filters);
      this.__lockAccount();
      for (const id of shownAlone ?? []) await this.#reader.find(id);
      await this.#reader.findIncomplete();
      if (isLatest()) await this.__choice.settle(isLatest, { wasOpen, isAfterSync });
    } catch (reason) {
      // records that can't be read aren't gone, so the tree stays as it is
      KLOR.getLoggingService().getLogger("IBTREE").error(reason);
      const isMissed = !isAfterSync || this.installedBase.top.length === 0;
      if (isMissed && isLatest()) void this.#offerRetry();
    }
  }

  /** Asks whether to try again, since an empty tree would look as if the customer had no machines. */
  async #offerRetry(): Promise<void> {
    const isWanted = await confirm({
      title: translate("GRLENS001_TAG057"),
      message: translateWords("The installed products could not be read."),
      yes: translateWords("Retry"),
      no: translate("GRLENS001_TAG098"),
    });
    if (isWanted) await this.#load();
  }

  /** Tells the search which customer's machines to look for. */
  #tellAccount(accountId?: string): void {
    if (accountId === this.meta.accountId) return;
    this.meta.accountId = accountId;
    KLOR.getClient().triggerEvent(new News("ACCOUNT_ID_MESSAGE", this, { accountId }));
  }
}

function isOrder({ object }: LaunchMessage): boolean {
  return object === packageName("Service_Order__c");
}

/** For a work order without machines, the customer's tree is shown. Records that aren't in the tree only lead to a customer. */
function wishOf(message: LaunchMessage): Wish | undefined {
  const { object, recordIds = [], sourceRecordName } = message;
  if (isOrder(message) && !sourceRecordName) return "first place";
  const isInTree = !object || IN_TREE.some((nodeType) => objectOf(nodeType) === object);
  return isInTree || isOrder(message) ? { recordIds, tellsOfMissing: true } : undefined;
}

define("com.tarvonel.client.asterwell.ibtree.IBTree", "asterwell.ibtree", IBTree);
