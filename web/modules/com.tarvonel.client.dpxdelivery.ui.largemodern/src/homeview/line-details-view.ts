/*
 * Shows the fields of one line in a dialog, under a toolbar with the section's title. The left
 * button closes the dialog, and the right one goes on to the line's own page through `open`.
 */
import { escapeMarkup, KLOR } from "#lib/utils";
import type { DPXPageDetail } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { LineDetails } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/home";
import { openRecord } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/open-record";
import { translatePage } from "#toolkit/core/texts";
import type { DialogConfig } from "#toolkit/shared/popups";
import { define } from "#toolkit/toolkit";
import { closeButton } from "./close-button.ts";

/** All fields of a line, with a button to the line's own page. */
export class LineDetailsView extends LineDetails {
  /**
   * Keeps the inherited settings and replaces only the height, which must come after the spread to
   * win.
   */
  override getDialogConfig(): DialogConfig {
    return { ...super.getDialogConfig(), height: "auto" };
  }

  protected override __showFields(section: DPXPageDetail): void {
    this.addCls("dpx-line-dialog");
    // The toolbar is docked, so the details take the space that is left below it.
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
            text: translatePage("QVT004_TAG003", "Open record"),
            handler: () => this.open(),
          },
        ],
      },
      { xtype: "dpx.delivery.sectiondetails", itemId: "details", view: this, model: section },
    ]);
  }

  open(): void {
    // The fallback covers a missing data model. Without an `Id` there is no page to open, and the
    // dialog is just canceled.
    const { Id } = this.dataModel ?? {};
    KLOR.getLoggingService().getLogger("dpxdelivery.ui.homeview").info("open dpxdelivery of child record");
    if (Id) void openRecord(this, Id);
    else this.cancel();
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.homeview.LineDetailsView",
  "dpx.delivery.linedetails",
  LineDetailsView,
);
