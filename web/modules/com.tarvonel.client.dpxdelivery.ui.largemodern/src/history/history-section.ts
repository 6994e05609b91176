/*
 * Lists earlier work orders in a section of an order's page: those on the device at once, those on
 * the server when asked. The base class does the work, and its two subclasses supply only the
 * heading, the shared field, the requests and the ids. Each search notes the machine or customer
 * it was made for, and #show drops its result if the page's order has another one by then. What
 * the server found is kept, so that it stays in the list when the device is searched again after a
 * data load or a download.
 */
import type { Event as ApplicationEvent } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, packageName, withFallback } from "#lib/utils";
import { followConnection } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DPXPageModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  HistoryRow,
  OnlineFailure,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { storedPart } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/column-values";
import type { KLORGrid } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { type Button, define, type Model, type Row, type Store } from "#toolkit/toolkit";
import { RecordSection } from "../api/record-section.ts";
import { HistoryModel } from "./earlier-order.ts";
import { historyColumns } from "./history-grid.ts";
import { HistoryUtils } from "./history-utils.ts";
import { type DownloadStatus, OrderDownloads, STATUS_CHANGED } from "./order-downloads.ts";

/**
 * Tells the type checker which classes stand behind the two names that are registered at the end.
 */
declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.producthistorysection": typeof ProductHistorySection;
    "dpx.delivery.accounthistorysection": typeof AccountHistorySection;
  }
}

type Local = "DPXDELIVERY.GET_PRODUCT_HISTORY" | "DPXDELIVERY.GET_ACCOUNT_HISTORY";
type Online = "DPXDELIVERY.GET_ONLINE_PRODUCT_HISTORY" | "DPXDELIVERY.GET_ONLINE_ACCOUNT_HISTORY";

/**
 * The limit for both sources together.
 */
const MOST_ROWS = 50;

/** Earlier closed work orders for the same machine or the same customer as the page's order. */
abstract class HistorySection extends RecordSection {
  /**
   * A subclass sets its fields only after this class's constructor has run, so none of these
   * values can be used in the initializers below.
   */
  protected abstract readonly __heading: string;
  /** The field that the orders have in common. */
  protected abstract readonly __field: string;
  protected abstract readonly __local: Local;
  protected abstract readonly __online: Online;
  protected abstract readonly __buttonId: string;
  protected abstract readonly __gridId: string;

  readonly #store = KLOR.create("klor.store", { model: HistoryModel });
  readonly #downloads = OrderDownloads.create();
  readonly #utils = HistoryUtils.create();
  #order: Record<string, unknown> = {};
  /** The earlier orders that the server has found. */
  #found: HistoryRow[] = [];
  #grid!: KLORGrid;
  #isConnected = true;
  #isSearching = false;

  getStore(): Store {
    return this.#store;
  }

  /** The page's order. */
  getWoRecord(): Record<string, unknown> {
    return this.#order;
  }

  /**
   * Supplies the order with which ready may already search.
   */
  updateOptions({ record }: { record: object }): void {
    this.#order = record as Record<string, unknown>;
    this.setTitle(translatePageWords(this.__heading));
  }

  ready(): void {
    this.addCls("dpx-process-edit");
    this.getHeader().add({
      xtype: "klor.button",
      itemId: this.__buttonId,
      text: translatePageWords("Include Online"),
      handler: () => void this.#searchOnline(),
    });
    this.#grid = this.add<KLORGrid>({
      xtype: "klor.grid",
      itemId: this.__gridId,
      ariaLabel: translatePageWords(this.__heading),
      cls: "dpx-delivery-detail-grid",
      store: this.#store,
      columns: historyColumns(this.#utils, () => this.#isConnected),
      autoHeight: true,
      itemHeight: 60,
      emptyText: translatePage("TAG0062", "No records found"),
      disableSelection: true,
      listeners: { itemtap: this.doItemTap.bind(this) },
    });
    // Comes after the button and the grid have been added, because #showConnection uses both.
    followConnection(this, (isConnected) => this.#showConnection(isConnected));
    this.bind(this.deliveryEngine.getEventBus(), "DATA_LOADED", this.#onDataLoaded);
    // The data may have been loaded before the listener above was bound, so the first search
    // doesn't wait for an event.
    if (this.deliveryEngine.getTargetData()?.getData()) void this.#showStored(); // otherwise the order is still to come
    // the other section may list the same order
    this.bind(KLOR.getCurrentApplication(), STATUS_CHANGED, ({ data }: ApplicationEvent<DownloadStatus>) => {
      // Other states change nothing on the device, so they need no new search.
      if (data!.status === "downloaded") void this.#showStored();
    });
  }

  /** Runs after saves and syncs too. The order may then have another machine or another customer. */
  #onDataLoaded({ data }: ApplicationEvent<DPXPageModel>): void {
    // Computed from #order, so it has to be read before the order is replaced.
    const before = this.#common;
    this.#order = data!.getData()!.getRawValues();
    if (this.#common !== before) {
      this.#found = [];
      // The old rows belong to another machine or customer. With the store empty, #show also
      // accepts a result without orders.
      this.#store.removeAll();
    }
    void this.#showStored();
  }

  async #showStored(): Promise<void> {
    // Read before waiting, since the order may be replaced during the search.
    const searched = this.#common;
    this.#show(searched, await this.#searchDevice());
  }

  /** The machine or customer that the orders have in common. */
  get #common(): string {
    // A missing value becomes an empty string, so two orders without a machine count as having the
    // same one.
    return String(storedPart(this.#order[packageName(this.__field)]) ?? "");
  }

  #showConnection(isConnected: boolean): void {
    this.#isConnected = isConnected;
    // failed downloads can be tried again
    if (isConnected) for (const row of this.#rows()) if (row.__order.dodstatus === "error") row.set("dodstatus", "");
    // The download cells depend on the connection, which isn't part of the records, so the grid
    // has to be drawn again.
    this.#grid.__draw();
    this.#showButton();
  }

  #showButton(): void {
    this.getHeader()
      .down<Button>(`#${this.__buttonId}`)!
      .setDisabled(!this.#isConnected || this.#isSearching);
  }

  #searchDevice(): PromiseLike<HistoryRow[]> {
    // A failed request counts as no orders, so callers needn't handle an error.
    return withFallback(request(this.deliveryEngine, this.__local, { woRecord: this.#order }), () => []);
  }

  async #searchOnline(): Promise<void> {
    // Keeps the button disabled until the search has ended, so that a second one can't start
    // beside it.
    this.#isSearching = true;
    this.#showButton();
    const endNotice = this.#utils.displayToast({
      message: translatePageWords("Searching Online History"),
      duration: 60_000,
    });
    // Stands in for the answer if the request itself fails, and leads to the general failure
    // message.
    const failure = (): OnlineFailure => ({ isSuccess: false, isConnectivityError: false });
    const searched = this.#common;
    // The device is searched again as well, so that the server's orders are compared with what is
    // stored now.
    const [stored, found] = await Promise.all([
      this.#searchDevice(),
      withFallback(request(this.deliveryEngine, this.__online, { woRecord: this.#order }), failure),
    ]);
    // Comes before the check for a destroyed section. Otherwise the notice, which is set to 60
    // seconds, could outlast the page.
    endNotice();
    if (this.isDestroyed) return;
    // The outcome isn't announced while the section is out of sight, but the rows are still
    // updated.
    if (this.element.checkVisibility()) this.#utils.displayToast({ message: outcomeOf(found), duration: 5000 });
    this.#isSearching = false;
    this.#showButton();
    // After a failure the list stays as it was.
    if (Array.isArray(found)) this.#show(searched, stored, found);
  }

  /**
   * Shows the orders from the device together with those from the server, unless the page's machine or customer has changed
   * since the search.
   */
  #show(searched: string, stored: HistoryRow[], found = this.#found): void {
    // If a search for one customer ends after the page's order has got another, its result is
    // dropped here.
    if (this.isDestroyed || this.#common !== searched) return;
    this.#found = found;
    const orders = [...this.#utils.filterRecords(found, stored), ...stored];
    // Cut only after both sources are merged and sorted: 40 stored and 30 found orders make 70, of
    // which the first 50 are shown.
    const latest = this.#utils.sort(orders, "name").slice(0, MOST_ROWS);
    // An empty result doesn't clear rows that are already there, so a failed search on the device,
    // which also looks empty, can't wipe the list.
    if (latest.length > 0 || this.#store.getCount() === 0) {
      this.#store.setData(latest.map((order) => this.#rowOf(order)));
    }
    this.setTitle(`${translatePageWords(this.__heading)} (${this.#store.getCount()})`);
  }

  /** An order that is being downloaded keeps its row. */
  #rowOf(order: HistoryRow): Model | Row {
    // Returning the existing model keeps its download status. A new row would have none and would
    // offer the download again.
    const shown = this.#rows().find((row) => row.__order.Id === order.Id);
    if (order.online && shown?.__order.dodstatus === "downloading") return shown;
    return { ...order, createdDate: DatetimeUtil.convertToTimezone(order.createdDate) };
  }

  #rows(): HistoryModel[] {
    return this.#store.getRange() as HistoryModel[];
  }

  doItemTap(_grid: KLORGrid, _index: number, _row: HTMLElement, record: Model, event: Event): void {
    const row = record as HistoryModel;
    const { online, dodstatus } = row.__order;
    // The tap may land on the sign inside the button, so its ancestors are searched too.
    const isOnIcon = (event.target as Element).closest(".dpxdelivery-history-download-icon") !== null;
    const isMeant = (event as UIEvent).detail < 2; // a double tap must not cancel the download it has started
    // An order that is on the device opens from anywhere in its row, even without a connection.
    // For the others, a tap anywhere cancels a running download, but only one on the icon starts
    // it.
    if (!online) this.#downloads.openRecord(row);
    else if (!this.#isConnected) return;
    else if (dodstatus === "downloading" && isMeant) this.#downloads.cancelDownloadRecord(row);
    else if (isOnIcon) this.#downloads.downloadRecord(row);
  }
}

function outcomeOf(found: HistoryRow[] | OnlineFailure): string {
  // Any list counts as success, even an empty one.
  if (Array.isArray(found)) return translatePageWords("Online History search Complete");
  return found.isConnectivityError
    ? translatePage("TAG0058", "No connection. Try again later.")
    : translatePageWords("Online History search failed");
}

/** Earlier orders for the same machine. */
export class ProductHistorySection extends HistorySection {
  protected readonly __heading = "Product History";
  protected readonly __field = "Component__c";
  protected readonly __local = "DPXDELIVERY.GET_PRODUCT_HISTORY";
  protected readonly __online = "DPXDELIVERY.GET_ONLINE_PRODUCT_HISTORY";
  protected readonly __buttonId = "includeOnlineButtonProd";
  protected readonly __gridId = "productHistoryGridId";
}

/** Earlier orders for the same customer. */
export class AccountHistorySection extends HistorySection {
  protected readonly __heading = "Account History";
  protected readonly __field = "Company__c";
  protected readonly __local = "DPXDELIVERY.GET_ACCOUNT_HISTORY";
  protected readonly __online = "DPXDELIVERY.GET_ONLINE_ACCOUNT_HISTORY";
  protected readonly __buttonId = "includeOnlineButtonAcct";
  protected readonly __gridId = "accountHistoryGridId";
}

const historyview = "com.tarvonel.client.dpxdelivery.ui.largemodern.historyview";
// The second names must match the keys declared for Classes above, or the types would promise
// classes that aren't registered under them.
define(`${historyview}.ProductHistorySection`, "dpx.delivery.producthistorysection", ProductHistorySection);
define(`${historyview}.AccountHistorySection`, "dpx.delivery.accounthistorysection", AccountHistorySection);
