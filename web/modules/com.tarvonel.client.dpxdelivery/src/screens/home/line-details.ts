import type { DPXPageDetail, FlatLine } from "../../engine.ts";
import type { LineOptions } from "../hosts.ts";
import { TransactionView } from "../transaction-view.ts";

/** All that a line of a record holds. */
export abstract class LineDetails extends TransactionView {
  dataModel?: FlatLine;
  sectionModel?: DPXPageDetail;

  override ready(): void {
    const { detailId, recordId } = this.getOptions() as unknown as LineOptions;
    const path = `details.${detailId}`;
    const { lines } = this.deliveryEngine.getTargetData()!.getDetailValueFromPath(path);
    const section = this.deliveryEngine.getMetaModel()!.getDetailMetaModel()!.getDetail(path)!;
    this.dataModel = lines.find(({ Id }) => Id === recordId);
    this.sectionModel = section;
    this.showFields(section);
    section.setExtendedEditRowBindingContext(this.dataModel && { data: this.dataModel });
    section.executeBindings();
  }

  /** Makes the editors, which then get the values of the line. */
  protected abstract showFields(section: DPXPageDetail): void;

  override destroy(): void {
    this.sectionModel?.resetRowBindingContext();
    super.destroy();
  }
}
