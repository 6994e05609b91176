import { type Event, News } from "#lib/api";
import { KLOR, packageName } from "#lib/utils";
import type { FilterExpression } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import {
  type NodeType,
  objectOf,
  type StoredRecord,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type { SyncStatus, SyncType } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import { confirm, hasKeyboard } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { Container, define, type NodeRecord } from "#toolkit/toolkit";
import type { LaunchMessage } from "../../launch-message.ts";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import type { HomeFocus } from "../root/root.ts";
import { application, type ScreenOptions } from "../screen.ts";
import { TreeChanges } from "./changes.ts";
import { afterHostSyncs } from "./host-syncs.ts";
import { InstalledBase } from "./installed-base.ts";
import { type IBNode, nodeOf } from "./node.ts";
import { isNodeFilter, NodeView } from "./node-view.ts";
import { type TransientFilter, TreeFilters } from "./tree-filters.ts";
import { TreeHead } from "./tree-head.ts";
import { TreeReader } from "./tree-reader.ts";

/** After these syncs the device may have other records. */
const CHANGING: (SyncType | undefined)[] = ["initial", "reset", "ib", "purge", "incremental", "insert_local_records"];

interface LoadOptions {
  /** The first of these records that is there is chosen; without any, the first place. Not given, the choice stays. */
  wanted?: readonly string[];
  /** Nobody has asked for it: the technician goes on working. */
  isAfterSync?: boolean;
}

/**
 * A customer's places and machines. Fires "node_selected" (node) when another node is chosen, or the chosen record may have
 * changed, "node_loaded" (rows) when the parts of a machine have been read, "node_deleted" (id) when the technician has
 * deleted one, and "reset" when none is chosen any more.
 */
export class IBTree extends Container<ScreenOptions> {
  static override readonly options = { cls: "explorer-tree", layout: "vbox" as const };

  readonly meta!: Metamodel;
  /** Where others find nodes, and change them. */
  readonly installedBase = new InstalledBase();
  readonly changes = new TreeChanges(this);
  readonly #head = TreeHead.create();
  readonly #filters = TreeFilters.create();
  readonly #view = NodeView.create({ installedBase: this.installedBase });
  readonly #reader = new TreeReader(this.installedBase, {
    isOpen: (node) => this.#view.isExpanded(node),
    filters: () => this.#filters.expressions,
  });
  #latestLoad = 0;
  /** As it was when it was chosen, or read last. */
  #selected?: IBNode;
  /** Until a node is chosen; otherwise a sync chooses one. */
  #isCustomerChosen = false;
  /** What is to be chosen when the tree is there. */
  #wanted?: readonly string[];
  #latestMessage?: LaunchMessage;
  /** Whoever comes from a record learns what of it isn't here, but not again with each filter that they tick. */
  #tellsOfMissing = false;
  #runningActions = 0;

  protected override initialize(): void {
    super.initialize();
    this.add([this.#head, this.#filters, this.#view]);
    this.installedBase.on("change", () => this.#view.showNodes());
    this.installedBase.on("loaded", (parts: IBNode[]) => {
      const rows = parts.map(({ id: Id, text: Name }) => ({ Id, Name }));
      this.fire("node_loaded", rows);
    });
    this.#view.on("select", (_: NodeView, { node }: NodeRecord) => this.#tellChoice(node as IBNode));
    // closed again, it can be tried once more
    this.#view.on("afteritemexpand", (node: IBNode) => this.loadParts(node).catch(() => this.#view.collapseNode(node)));
    this.#view.on("move", async (node: IBNode, target: IBNode) => {
      await this.changes.move(node, target);
      this.#view.expandNode(target);
    });
    this.#head.on("account", () => void this.#load({ wanted: [] }));
    this.#head.on("customer", () => this.#chooseCustomer());
    this.#head.on("options", () => this.toggleOptions());
    this.#filters.on("change", () => this.#followFilters());
    this.meta.bind("MODEL.UPDATE", () => this.#filters.offer(this.meta.filters, this.meta.state.filters));
    this.#followOthers();
  }

  #followOthers(): void {
    const client = KLOR.getClient();
    client.bind("EXTERNAL_MESSAGE", ({ data }: Event<LaunchMessage>) => void this.#follow(data!));
    client.bind("CLEAR_FILTERS_MESSAGE", () => this.#clearFilters());
    const sync = client.getServiceInstance("com.tarvonel.client.asterwell.sync")!;
    sync.bind("SYNC.STATUS", ({ data }: Event<SyncStatus>) => this.#followSync(data!));
    afterHostSyncs((hasNewConfiguration) => {
      if (hasNewConfiguration) void this.meta.refresh();
      this.#followSync({ type: "complete", syncType: "incremental" });
    });
  }

  /** Syncs tell the tree themselves that they have ended. */
  refreshContent(focus?: HomeFocus): void {
    if (!focus) void this.#load();
    if (focus?.type !== "initialize") return;
    const message = application().getPendingMessage();
    if (message?.recordIds) void this.#follow(message);
    else void this.#load({ wanted: [] });
  }

  /** After changes of records whose names and places the tree doesn't know yet. */
  readAnew(): Promise<void> {
    return this.#load({ isAfterSync: true });
  }

  /** After a screen that had the keyboard. */
  takeKeyboard(): void {
    this.#view.focusChoice();
  }

  getSelectedNode(): IBNode | undefined {
    return this.installedBase.find(this.#selected?.id);
  }

  /** What actions are meant for: the chosen node, and the customer as long as none is chosen. */
  getTarget(): IBNode | undefined {
    return this.#selected ? this.getSelectedNode() : this.#customer;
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

  /** Does something with the target. Until that has ended, no other application leads to another customer. */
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
    return node !== undefined && this.#view.selectNode(node);
  }

  /** Chooses a copy with what it is made of in sight. Its original closes, so that the two stand next to each other. */
  async selectCopy(copy: IBNode, original: IBNode): Promise<void> {
    this.#view.collapseNode(original);
    this.#view.expandNode(copy);
    await this.selectTreeNode(copy.id);
  }

  /** What the technician adds or moves stays in sight, also while a work order's machines are shown alone. */
  showAlso(recordIds: string[]): void {
    const shownAlone = this.#filters.launch?.recordIds;
    shownAlone?.push(...recordIds);
    this.#view.narrowTo(shownAlone);
  }

  /** Where the nodes are drawn. */
  getTree(): NodeView {
    return this.#view;
  }

  getTreeDataById(): Record<string, IBNode> {
    return this.installedBase.byId;
  }

  toggleOptions(): void {
    this.#filters.setHidden(!this.#filters.isHidden());
    this.#head.showFilters(this.#filters);
  }

  getOptionsPanel(): Container {
    return this.#filters;
  }

  /** What the ticked filters of the office ask of a machine. */
  getFilterExpressions(): FilterExpression[] {
    return this.#filters.expressions;
  }

  getTransientFilters(): TransientFilter[] {
    return this.#filters.launches;
  }

  deleteTransientFilters(): void {
    this.#filters.removeLaunches();
    void this.#load();
  }

  /** Leaves out places ("loc"), machines that were swapped ("swap"), or all but those of a work order, by its number. */
  hideNodes(filter: string): void {
    this.#narrow(filter, true);
  }

  showNodes(filter: string): void {
    this.#narrow(filter, false);
  }

  enableNodeFilter(filter: string): void {
    this.#narrow(filter, true);
  }

  disableNodeFilter(filter: string): void {
    this.#narrow(filter, false);
  }

  #narrow(filter: string, isNarrowed: boolean): void {
    const launch = this.#filters.launches.find((each) => each.getAlias() === filter);
    launch?.setChecked(isNarrowed);
    if (isNodeFilter(filter)) this.#view.hideKind(filter, isNarrowed);
    this.#lockAccount();
  }

  enableAccountsMenuBarButton(): void {
    this.#head.lockAccount(false);
  }

  disableAccountsMenuBarButton(): void {
    this.#head.lockAccount(true);
  }

  /** The machines of a work order have one customer. */
  #lockAccount(): void {
    this.#head.lockAccount(this.#filters.launch !== undefined || this.#view.hidesKinds);
  }

  // What actions change

  /** A machine for each product, or one place. */
  async addToTree(products: readonly Values[], parent: IBNode, nodeType: NodeType): Promise<void> {
    if (nodeType === "IB") await this.changes.addMachines(products, parent);
    else if (nodeType !== "ACCOUNT") await this.changes.addPlace(nodeType, parent);
  }

  /** Shows a copy that is stored already, next to its original. */
  addClonedToTree(copy: StoredRecord, original: IBNode, _nodeType: "IB", cascade: boolean): Promise<void> {
    return this.changes.showCopy(copy, original, cascade);
  }

  deleteFromTree(node: IBNode): Promise<void> {
    return this.changes.delete(node);
  }

  updateRecordName(recordId: string, name: string): void {
    this.installedBase.rename(recordId, name);
  }

  /** Of a record to which the rules object. */
  updateRecordWithErrorStar(recordId: string, name: string): void {
    this.updateRecordName(recordId, name);
    this.setTreeNodeTransient(recordId);
  }

  /** Marks a record that waits for a required value, and all above it; or takes the mark away. */
  setTreeNodeTransient(recordId: string, isTransient = true): void {
    this.installedBase.mark(recordId, isTransient);
  }

  // What others want to see

  /** Shows the records from which the explorer was opened, or that its own search has found. */
  async #follow(message: LaunchMessage): Promise<void> {
    const { action, recordIds, accountId, object, sourceRecordName } = message;
    if (action === "SYNC" || !recordIds) return;
    const isFromBeside = !application().isAppEmbedded() && !message.focused;
    this.#latestMessage = message;
    if (isFromBeside) await this.workEnds();
    if (message !== this.#latestMessage) return;
    const root = application().getRootContainer();
    application().emptyPendingMessage();
    if (isFromBeside && root.currentView === root.ibSearch) root.handleNavigateBack();
    if (!accountId) {
      if (isFromBeside) application().getAppFocus();
      application().showQuickMessage("error", translate("GRLENS001_TAG119"));
      if (!this.#head.accountId) await this.#load();
      return;
    }
    if (isFromBeside) this.#filters.removeLaunches();
    this.#filters.clear();
    this.#head.accountId = accountId;
    const isOrder = object === packageName("Service_Order__c");
    if (isOrder && sourceRecordName) this.#filters.tickLaunch(message);
    this.#tellsOfMissing = true;
    // an order without machines leads to its customer
    await this.#load({ wanted: isOrder && !sourceRecordName ? [] : recordIds });
  }

  /** What an action makes, and what is answered or chosen in a popup, is meant for the record that is shown. */
  async workEnds(isOtherwiseBusy = () => false): Promise<void> {
    const isAtWork = () => this.#runningActions > 0 || document.querySelector(".x-floating") !== null;
    while (isAtWork() || isOtherwiseBusy()) await new Promise((pass) => setTimeout(pass, 100));
  }

  /** A work order's machines may be another customer's. */
  #followFilters(): void {
    const { launch } = this.#filters;
    if (launch) this.#head.accountId = launch.accountId!;
    void this.#load({ wanted: launch?.recordIds });
  }

  #clearFilters(): void {
    if (!this.#filters.isTicked) return;
    this.#filters.clear();
    void this.#load();
  }

  #followSync({ type, syncType, recordId, valid }: SyncStatus): void {
    if (type === "recordstatus") this.installedBase.mark(recordId!, !valid);
    // a data sync removes records before its end
    const mayShowRemoved = type === "canceled" && syncType === "incremental" && this.installedBase.top.length > 0;
    if (!mayShowRemoved && (type !== "complete" || !CHANGING.includes(syncType))) return;
    if (syncType === "initial") this.#head.accountId = undefined;
    if (syncType === "purge" || syncType === "reset") this.#filters.removeLaunches();
    void this.#load({ wanted: this.#selected || this.#isCustomerChosen ? undefined : [], isAfterSync: true });
  }

  // Showing the tree as it is now

  async #load({ wanted, isAfterSync = false }: LoadOptions = {}): Promise<void> {
    const load = ++this.#latestLoad;
    // a sync leads nobody away from where they are going
    this.#wanted = isAfterSync ? (this.#wanted ?? wanted) : (wanted ?? this.#wanted);
    if (!isAfterSync) application().blockUI();
    try {
      const { revision } = this.installedBase;
      const accountId = await this.#head.findAccount(isAfterSync);
      this.#view.renewIds(currentIdOf);
      const { top, records } = await this.#reader.read(accountId);
      if (load !== this.#latestLoad) return;
      // what the technician has changed meanwhile may be missing in what was read
      if (revision !== this.installedBase.revision) return await this.#load({ isAfterSync });
      const isChoiceOpen = this.#view.isChoiceOpen;
      const shownAlone = this.#filters.launch?.recordIds?.map(currentIdOf);
      this.#view.setEmptyText(translate("GRLENS001_TAG123")); // not before one knows
      // a tree comes with its customer: new records are made for that one
      this.#view.keepChoiceInSight(() => {
        this.installedBase.replace(top, records.transients);
        this.#view.narrowTo(shownAlone);
      });
      this.#tellAccount(accountId);
      this.#view.setAriaLabel(this.#head.showAccount(records.accounts));
      this.#head.showFilters(this.#filters);
      this.#lockAccount();
      for (const id of shownAlone ?? []) await this.#reader.find(id);
      await this.#reader.findIncomplete();
      if (load !== this.#latestLoad) return;
      if (this.#wanted) await this.#chooseWanted(this.#wanted, load);
      else await this.#keepChoice(isChoiceOpen, isAfterSync);
    } catch (reason) {
      // what can't be read now isn't gone: the tree stays as it is
      KLOR.getLoggingService().getLogger("IBTREE").error(reason);
      const isMissed = !isAfterSync || this.installedBase.top.length === 0;
      if (isMissed && load === this.#latestLoad) void this.#offerRetry();
    } finally {
      if (!isAfterSync) application().unblockUI();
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

  async #chooseWanted(wanted: readonly string[], load: number): Promise<void> {
    const found: IBNode[] = [];
    const missing: string[] = [];
    for (const id of wanted) {
      const node = await this.#reader.find(id);
      if (node && this.#view.uncoverNode(node)) found.push(node);
      else missing.push(id);
    }
    if (load !== this.#latestLoad) return; // the next one chooses
    this.#wanted = undefined;
    const first = wanted.length === 0 ? this.installedBase.top[0] : found[0];
    if (first) {
      this.#view.selectNode(first);
      const { activeElement } = document;
      const isFree = hasKeyboard() && activeElement === document.body; // the explorer has just opened
      if (isFree || this.#view.element.contains(activeElement)) this.#view.focusChoice();
    } else this.#forgetChoice();
    if (found[0]) {
      this.#view.expandNode(found[0]); // one sees where it is, and what is in it
      this.#view.centerChoice();
    }
    // what was added to an order's machines may have been deleted since
    const isMissed = found.length > 0 ? !missing.every(isLocalId) : missing.length > 0;
    const isFiltered = this.#filters.expressions.length > 0; // by the technician, who sees why it is missing
    if (isMissed && !isFiltered && this.#tellsOfMissing)
      application().showQuickMessage("info", translate("GRLENS001_TAG046"));
    this.#tellsOfMissing = false;
  }

  async #keepChoice(isOpen: boolean, isAfterSync: boolean): Promise<void> {
    const chosen = this.#selected;
    if (!chosen) return;
    const node = await this.#reader.find(currentIdOf(chosen.id));
    if (node) {
      this.#selected = node;
      if (isOpen) this.#view.uncoverNode(node); // the office may have moved it
      this.#view.markNode(node);
      if (isAfterSync) this.fire("node_selected", node);
      return;
    }
    // a filter may hide it now, or it be another customer's: no sync takes away what somebody may be typing into
    if (isAfterSync && (await isOnDevice(chosen))) this.fire("node_selected", chosen);
    else this.#forgetChoice();
  }

  #forgetChoice(): void {
    this.#selected = undefined;
    this.#view.deselectAll(true);
    this.fire("reset");
  }

  /** Actions are meant for the customer then: a location would take up their next one. */
  #chooseCustomer(): void {
    this.#forgetChoice();
    this.#isCustomerChosen = true;
  }

  #tellChoice(node: IBNode): void {
    if (node.id === this.#selected?.id) return;
    this.#isCustomerChosen = false;
    this.#selected = node;
    this.fire("node_selected", node);
  }
}

async function isOnDevice({ id, nodeType }: IBNode): Promise<boolean> {
  return (await ask("ASTERWELL.GET_PAGEDATA", { objectName: objectOf(nodeType), id })) !== undefined;
}

define("com.tarvonel.client.asterwell.ibtree.IBTree", "asterwell.ibtree", IBTree);
