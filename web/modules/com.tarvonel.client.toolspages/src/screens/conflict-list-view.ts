import { KLOR } from "#lib/utils";
import { syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate } from "#toolkit/core/texts";
import type { KLORList, KLORListOptions } from "#toolkit/shared/data";
import type { Model, StoreOptions } from "#toolkit/toolkit";
import { convertErrorMessageTimezone, formatErrorTime } from "./conflict-times.ts";
import { Conflicts, type DetailedConflict } from "./conflicts-model.ts";

/** The records whose changes the server has not taken. A tap decides about one of them. */
export abstract class SyncConflictView extends View {
  readonly convertErrorMessageTimezone = convertErrorMessageTimezone;
  readonly formatErrorTime = formatErrorTime;
  protected list?: KLORList;
  /** What a row looks like, and what the rows are grouped by. */
  protected abstract readonly listOptions: KLORListOptions;
  protected readonly storeOptions: StoreOptions = {};
  /** What the title bar says while so many are listed. Without it the title stays. */
  protected titleOf?(count: number): string;

  override ready(): void {
    const title = translate("IPAD006_TAG209", "Sync Conflicts");
    this.setViewInfo({ backText: title, subTitle: "", hideContextMenu: true });
    // files go up after the records, and may be refused then
    for (const end of ["SYNC_STOPPED", "SYNC_ATTACHMENTS_STOPPED"]) {
      this.bind(syncManager(), end, () => void this.#read());
    }
    this.list = this.add<KLORList>({
      xtype: "klor.list",
      ariaLabel: title,
      flex: 1,
      itemHeight: null,
      cls: "klor-list",
      scrollToTopOnRefresh: false, // each way back from a conflict fills it anew
      emptyText: translate("IPAD006_TAG168", "No results found"),
      ...this.listOptions,
    });
    this.list.on("itemtap", (_list, index, _row, record: Model) =>
      this.open(record.getData() as unknown as DetailedConflict, index),
    );
    void this.getConflicts();
  }

  protected abstract open(conflict: DetailedConflict, index: number): void;

  override onShow(): void {
    if (this.list) void this.getConflicts();
  }

  async getConflicts(): Promise<DetailedConflict[]> {
    this.blockApplication();
    const conflicts = await this.#read();
    this.unblockApplication();
    return conflicts;
  }

  #read(): Promise<DetailedConflict[]> {
    return new Promise((answer) =>
      syncManager().getDetailedSyncConflicts((data) => {
        this.list?.setStore(KLOR.create("klor.store", { model: Conflicts, data, ...this.storeOptions }));
        if (this.titleOf && !this.isDestroyed) this.setViewInfo({ windowTitle: this.titleOf(data.length) });
        answer(data);
      }),
    );
  }
}
