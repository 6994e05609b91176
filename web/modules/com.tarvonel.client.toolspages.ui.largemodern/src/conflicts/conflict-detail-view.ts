/*
 * Shows one conflict as a full screen and stores the technician's decision. updateOptions takes in
 * the record and any earlier choice, and ready builds the screen from them, so it has to run
 * second. The choice panel then updates the private choice, which reaches the UPDATE_CONFLICT
 * request when Apply is tapped. The view is left only once the choice is stored.
 */
import { escapeMarkup, KLOR } from "#lib/utils";
import { View, type ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Resolution } from "#modules/com.tarvonel.client.toolspages/src/commands";
import { define, type Item } from "#toolkit/toolkit";
import { recordOpener, resolutionPanel } from "../api/conflict-resolve-box.ts";
import type { DetailedConflict } from "../api/conflicts-model.ts";

interface Row extends DetailedConflict {
  displayValue?: string;
  /** Its place in the list, counted from 1. */
  index?: number;
  total?: number;
}

/** One conflict on a screen of its own. */
export class SyncConflictDetailView extends View {
  #row = {} as Row;
  #choice: Resolution | null = null;

  /**
   * Without a record an empty row is used, so that ready can still draw the screen. A missing flag
   * becomes null, but an empty string, the value of "Decide Later", is kept.
   */
  protected override updateOptions({ record }: ViewOptions): void {
    this.#row = (record as Row) ?? ({} as Row);
    this.#choice = (this.#row.override_flag as Resolution) ?? null;
  }

  override ready(): void {
    const { index = "", total = "" } = this.#row;
    // Translated with its placeholders still in place and filled in afterwards, so a translation
    // may order them freely. With index 2 and total 5 it reads "Sync Conflict 2 of 5"; a missing
    // number leaves a gap.
    const title = translate("IPAD006_TAG208", "Sync Conflict {{index}} of {{total}}");
    this.setViewInfo({
      windowTitle: KLOR.string.substitute(title, { index, total }),
      subTitle: "",
      backText: translate("TODO", "Conflict Detail"),
      hideContextMenu: true,
    });
    this.add([
      { xtype: "klor.verticalpanel", halign: "full", cls: "tools-panel", items: this.#identity() },
      {
        xtype: "klor.verticalpanel",
        halign: "full",
        cls: "tools-panel",
        items: [
          ...resolutionPanel(this.#choices(), this.#choice, (choice) => {
            // Just remembers the choice; nothing is stored before Apply.
            this.#choice = choice;
          }),
          {
            xtype: "klor.button",
            cls: "x-main-button",
            text: translate("IPAD006_TAG139", "Apply"),
            handler: () => void this.resolveItem(),
          },
        ],
      },
    ]);
  }

  #identity(): Item[] {
    const { label = "", displayValue = "", error_type, error_message = "", detailId } = this.#row;
    const isConflict = error_type === "conflict";
    // The message of a conflict carries two times, the server's first, parted by a semicolon. Each
    // part is cut after its first colon only, as times contain colons too: "a:10:15;b:11:00" gives
    // "10:15" and "11:00". With an empty message, server is an empty string and device undefined,
    // so neither field is drawn.
    const [server, device] = isConflict
      ? error_message.split(";").map((part) => part.slice(part.indexOf(":") + 1))
      : [];
    // Returns a list so that the caller can spread it: one read-only field, or nothing when the
    // value is empty or undefined.
    const field = (tag: string, text: string, value?: string): Item[] =>
      value
        ? [{ xtype: "klor.field.text", label: translate(tag, text), labelAlign: "top", readOnly: true, value } as Item]
        : [];
    const details = translate("IPAD006_TAG153", "details");
    const opener = recordOpener();
    return [
      { xtype: "klor.label", cls: "tools-subheader", text: escapeMarkup(label) },
      { xtype: "klor.label", text: escapeMarkup(displayValue) },
      ...(opener
        ? [{ xtype: "klor.button", text: details, handler: () => opener.showRecord({ key: detailId }) } as Item]
        : []),
      ...field("IPAD006_TAG161", "last modified on mobile", device),
      ...field("IPAD006_TAG162", "last modified on server", server),
      ...field("IPAD006_TAG156", "error message", error_type === "error" ? error_message : undefined),
    ];
  }

  /**
   * The values, not the labels, are what gets stored, and they must match the keys by which the
   * conflict list shows a state.
   */
  #choices(): { label: string; value: Resolution }[] {
    const { error_type, operation } = this.#row;
    const later = { label: translate("IPAD006_TAG151", "Decide Later"), value: "" as const };
    const retry = { label: translate("IPAD006_TAG185", "Retry"), value: "CLIENT_OVERRIDE" as const };
    if (error_type === "conflict") {
      return [
        { label: translate("IPAD006_TAG160", "Keep My Changes"), value: "CLIENT_OVERRIDE" },
        { label: translate("IPAD006_TAG220", "Use Server Version (Lose My Changes)"), value: "SERVER_OVERRIDE" },
        later,
      ];
    }
    // Reached for any type other than "conflict". A refused insert can be deleted or left for
    // later; other operations can be retried or replaced with the server's version.
    return operation === "insert"
      ? [{ label: translate("IPAD006_TAG152", "Delete record"), value: "CLIENT_DELETE" }, later]
      : [retry, { label: translate("IPAD006_TAG184", "Restore record from online"), value: "SERVER_OVERRIDE" }, later];
  }

  async resolveItem(): Promise<void> {
    const isStored = await request(this.application, "TOOLSPAGES.UPDATE_CONFLICT", {
      action: this.#choice,
      record: this.#row,
    });
    // A falsy answer of any kind counts as not stored here. The view then stays open with the
    // choice intact, so Apply can be tapped again.
    if (isStored) this.done();
    else
      KLOR.Msg.alert({
        title: translate("TODO", "Error"),
        text: translate("TODO", "Your choice could not be stored. Please try again."),
      });
  }
}

define(
  "com.tarvonel.client.toolspages.ui.largemodern.conflictdetailview.SyncConflictDetailView",
  "tools.sync.conflict.detail",
  SyncConflictDetailView,
);
