import { KLOR } from "#lib/utils";
import { syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate } from "#toolkit/core/texts";
import type { KLORList, KLORListOptions } from "#toolkit/shared/data";
import type { Model, StoreOptions } from "#toolkit/toolkit";
import { convertErrorMessageTimezone, formatErrorTime } from "./conflict-times.ts";
import { Conflicts, type DetailedConflict } from "./conflicts-model.ts";

/** The records whose changes the server has refused. A tap on one opens the decision about it. */
export abstract class SyncConflictView extends View {
  readonly convertErrorMessageTimezone = convertErrorMessageTimezone;
  readonly formatErrorTime = formatErrorTime;
  protected __list?: KLORList;
  #latestReading?: symbol;
  /** The look of a row, and the criterion by which rows are grouped. */
  protected abstract readonly __listOptions: KLORListOptions;
  protected readonly __storeOptions: StoreOptions = {};
  /** The title for this number of conflicts. Without this function, the title doesn't change. */
  protected titleOf?(count: number): string;

  override ready(): void {
    const title = translate("IPAD006_TAG209", "Sync Conflicts");
    this.setViewInfo({ backText: title, subTitle: "", hideContextMenu: true });
    // files are uploaded after the records, and may then be refused
    for (const end of ["SYNC_STOPPED", "SYNC_ATTACHMENTS_STOPPED"]) {
      this.bind(syncManager(), end, () => void this.refresh());
    }
    this.__list = this.add<KLORList>({
      xtype: "klor.list",
      ariaLabel: title,
      flex: 1,
      itemHeight: null,
      cls: "klor-list",
      scrollToTopOnRefresh: false, // the list is filled again each time the technician comes back from a conflict
      emptyText: translate("IPAD006_TAG168", "No results found"),
      ...this.__listOptions,
    });
    this.__list.on("itemtap", (_list, index, _row, record: Model) =>
      this.__open(record.getData() as unknown as DetailedConflict, index),
    );
    void this.getConflicts();
  }

  protected abstract __open(conflict: DetailedConflict, index: number): void;

  override onShow(): void {
    if (this.__list) void this.getConflicts();
  }

  async getConflicts(): Promise<DetailedConflict[]> {
    this.blockApplication();
    try {
      return await this.refresh();
    } finally {
      this.unblockApplication();
    }
  }

  /** Reads the list again. An earlier reading that ends later would bring back what has been decided since. */
  refresh(): Promise<DetailedConflict[]> {
    const reading = Symbol();
    this.#latestReading = reading;
    return new Promise((answer) =>
      syncManager().getDetailedSyncConflicts((data) => {
        if (reading !== this.#latestReading) return answer(data);
        this.__list?.setStore(KLOR.create("klor.store", { model: Conflicts, data, ...this.__storeOptions }));
        if (this.titleOf && !this.isDestroyed) this.setViewInfo({ windowTitle: this.titleOf(data.length) });
        answer(data);
      }),
    );
  }
}
