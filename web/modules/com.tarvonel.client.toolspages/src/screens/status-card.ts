/*
 * Lays out a card with two times and a status button, all showing a dash until they are set. The
 * items are built once in __prepare, and the setters find them again by their itemId, so the ids
 * have to agree in both places. The setters pass their texts on as HTML, so callers have to escape
 * what isn't markup.
 */
import { translate, WITHOUT_TAG } from "#toolkit/core/texts";
import { type BoxPanelOptions, KLORVertPanel } from "#toolkit/shared/controls";
import type { Outcome } from "./last-run.ts";

export interface StatusCardOptions extends BoxPanelOptions {
  title?: string;
  hideSchedule?: boolean;
  onStatusTap?(): void;
}

/** The last and the next time of one kind of sync, and its last result. */
export class SyncStatusCard extends KLORVertPanel<StatusCardOptions> {
  protected override __prepare(settings: StatusCardOptions): StatusCardOptions {
    // The card's own options are taken out here, so that only the rest reaches the panel.
    const { title = "", hideSchedule = false, onStatusTap, ...others } = settings;
    // A hidden line is still created, so setNextSync finds its label even with hideSchedule.
    const line = (tag: string, text: string, itemId: string, hidden = false) => ({
      xtype: "klor.verticalpanel",
      cls: "tools-fact",
      hidden,
      items: [
        { xtype: "klor.label", cls: "tools-subheader", text: translate(tag, text) },
        { xtype: "klor.label", itemId, text: "-" },
      ],
    });
    // The order matters: a caller's options may replace halign and cls, but never the items.
    return super.__prepare({
      halign: "full",
      cls: "tools-panel tools-status-card",
      ...others,
      items: [
        { xtype: "klor.label", cls: "x-title", text: title },
        {
          xtype: "klor.horizontalpanel",
          cls: "tools-facts",
          items: [
            line("IPAD006_TAG244", "Last Sync", "lastSync"),
            line(WITHOUT_TAG, "Next Sync", "nextSync", hideSchedule),
          ],
        },
        {
          xtype: "klor.button",
          itemId: "syncStatus",
          cls: "tools-card-status",
          disabled: true,
          text: "-",
          handler: onStatusTap,
        },
      ],
    });
  }

  setLastSync(text: string): void {
    this.down("#lastSync")?.setHtml(text || " ");
  }

  setNextSync(text: string): void {
    this.down("#nextSync")?.setHtml(text);
  }

  /** The status is a button, and one without a text would have no name either. */
  setStatus(text?: string | null): void {
    const status = this.down("#syncStatus")!;
    status.setHtml(text ?? "");
    // Blank text hides the button, whereas "-" keeps it visible.
    status.setHidden(!text?.trim());
  }

  /** Shows the status in its colour. With `canTap`, a tap on it is handled. */
  __showOutcome(text: string, outcome?: Outcome, canTap = false): void {
    this.setStatus(text);
    const status = this.down("#syncStatus")!;
    // Both classes are set on each call, so that an earlier colour goes away. An outcome such as
    // "offline" leaves neither.
    status.toggleCls("tools-sync-status-success", outcome === "success");
    status.toggleCls("tools-sync-status-conflicts", outcome === "failure");
    status.setDisabled(!canTap);
  }
}
