import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import { offerAsOptions } from "#toolkit/toolkit";
import type { DPXPageDetail, FlatLine } from "../../engine.ts";
import type { LineOptions } from "../hosts.ts";
import { TransactionView } from "../transaction-view.ts";

/** Shows everything that a line holds. The view closes when its record no longer has the line. */
export abstract class LineDetails extends TransactionView {
  dataModel?: FlatLine;
  sectionModel?: DPXPageDetail;

  override ready(): void {
    this.sectionModel = this.deliveryEngine.getMetaModel()!.getDetailMetaModel()!.getDetail(this.#path)!;
    this.__showFields(this.sectionModel);
    this.__showLine(this.#findLine());
    this.bind(this.deliveryEngine.getEventBus(), "DATA_LOADED", this.#onDataUpdated, this);
  }

  /** Creates the editors, which are then filled with the line's values. */
  protected abstract __showFields(section: DPXPageDetail): void;

  protected __showLine(line?: FlatLine): void {
    this.dataModel = line;
    this.sectionModel!.setExtendedEditRowBindingContext(line && { data: line });
    this.sectionModel!.executeBindings();
  }

  #onDataUpdated(): void {
    const line = this.#findLine();
    if (line) this.__showLine(line);
    else if (this.dataModel) this.done();
  }

  /** A sync may have given the line another id. */
  #findLine(): FlatLine | undefined {
    const { recordId } = this.getOptions() as unknown as LineOptions;
    const { lines } = this.deliveryEngine.getTargetData()!.getDetailValueFromPath(this.#path);
    return lines.find(({ Id }) => currentIdOf(Id) === currentIdOf(recordId));
  }

  get #path(): string {
    return `details.${this.getOption("detailId")}`;
  }

  override destroy(): void {
    this.sectionModel?.resetRowBindingContext();
    super.destroy();
  }
}

offerAsOptions(LineDetails, "dataModel", "sectionModel");
