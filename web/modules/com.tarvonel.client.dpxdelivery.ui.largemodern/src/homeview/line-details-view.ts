import { escapeMarkup } from "#lib/utils";
import type { DPXPageDetail, FlatLine } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { LineOptions } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import { openRecord } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/open-record";
import { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import type { DialogConfig } from "#modules/com.tarvonel.client.ui.components.modern/src/popups";
import { define } from "#toolkit/toolkit";
import { closeButton } from "./close-button.ts";

/** All that a line of a record holds, with the way to the line's own page. */
export class LineDetailsView extends TransactionView {
  dataModel?: FlatLine;
  #section?: DPXPageDetail;

  override getDialogConfig(): DialogConfig {
    return { ...super.getDialogConfig(), height: "auto" };
  }

  override ready(): void {
    const { detailId, recordId } = this.getOptions() as unknown as LineOptions;
    const path = `details.${detailId}`;
    const { lines } = this.deliveryEngine.getTargetData()!.getDetailValueFromPath(path);
    const section = this.deliveryEngine.getMetaModel()!.getDetailMetaModel()!.getDetail(path)!;
    this.#section = section;
    this.addCls("dpx-line-dialog");
    this.dataModel = lines.find(({ Id }) => Id === recordId);
    this.add([
      {
        xtype: "klor.toolbar",
        docked: "top",
        title: escapeMarkup(section.title),
        items: [
          closeButton(this),
          {
            xtype: "klor.button",
            docked: "right",
            text: translate("QVT004_TAG003", "Open record"),
            handler: () => this.open(),
          },
        ],
      },
      { xtype: "dpx.delivery.sectiondetails", itemId: "details", view: this, model: section },
    ]);
    section.setExtendedEditRowBindingContext(this.dataModel && { data: this.dataModel });
    section.executeBindings();
  }

  open(): void {
    const { Id } = this.dataModel ?? {};
    if (Id) void openRecord(this, Id);
    else this.done();
  }

  override destroy(): void {
    this.#section?.resetRowBindingContext();
    super.destroy();
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.homeview.LineDetailsView",
  "dpx.delivery.linedetails",
  LineDetailsView,
);
