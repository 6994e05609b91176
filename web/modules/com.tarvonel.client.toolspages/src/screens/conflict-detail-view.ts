import { escapeMarkup, KLOR } from "#lib/utils";
import { syncManager, View, type ViewOptions } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { translate, translateWords } from "#toolkit/core/texts";
import type { Item } from "#toolkit/toolkit";
import type { Resolution } from "../commands.ts";
import { tellChoiceNotStored } from "./confirmation.ts";
import { type Choice, recordOpener, resolutionPanel, tellChoiceCameLate } from "./conflict-resolution.ts";
import { convertErrorMessageTimezone, TIMES } from "./conflict-times.ts";
import { type DetailedConflict, isFile } from "./conflicts-model.ts";
import { differencesOf, priceOf } from "./stakes.ts";

interface Row extends DetailedConflict {
  displayValue?: string;
  /** The conflict's position in the list, counted from 1. */
  index?: number;
  total?: number;
}

/** One conflict on its own screen. */
export class SyncConflictDetailView extends View {
  #row = {} as Row;
  #choice: Resolution = "";

  protected override updateOptions({ record }: ViewOptions): void {
    this.#row = (record as Row) ?? ({} as Row);
    this.#choice = (this.#row.override_flag as Resolution) ?? "";
  }

  override ready(): void {
    const { index = "", total = "" } = this.#row;
    const title = translate("IPAD006_TAG208", "Sync Conflict {{index}} of {{total}}");
    this.setViewInfo({
      windowTitle: KLOR.string.substitute(title, { index, total }),
      subTitle: "",
      backText: translateWords("Conflict Detail"),
      hideContextMenu: true,
    });
    this.bind(syncManager(), "SYNC_STOPPED", () => this.#leaveIfSettled());
    const panel = (cls: string, items: Item[]): Item => ({
      xtype: "klor.verticalpanel",
      halign: "full",
      cls: `tools-panel ${cls}`,
      items,
    });
    this.add({
      xtype: "klor.verticalpanel",
      halign: "full",
      flex: 1,
      scrollable: "vertical",
      cls: "tools-conflict dpx-page",
      items: [
        panel("tools-conflict-identity", this.#identity()),
        panel("tools-resolution", [
          ...resolutionPanel(this.#choices(), this.#choice, (choice) => {
            this.#choice = choice;
          }),
          {
            xtype: "klor.button",
            cls: "x-main-button",
            text: translate("IPAD006_TAG139", "Apply"),
            handler: () => void this.resolveItem(),
          },
        ]),
      ],
    });
  }

  /** Closes the screen if the conflict is gone: the technician may have corrected the record after opening it from here. */
  #leaveIfSettled(): void {
    const { Id, local_id, error_type } = this.#row;
    syncManager().getDetailedSyncConflicts((conflicts) => {
      const isThis = (other: DetailedConflict) =>
        other.Id === Id && other.local_id === local_id && other.error_type === error_type;
      if (!conflicts.some(isThis) && !this.isDestroyed) this.done();
    });
  }

  #identity(): Item[] {
    const {
      label = "",
      displayValue = "",
      error_type,
      error_message = "",
      operation,
      times: known,
      reason,
    } = this.#row;
    // if the record was deleted, here or on the server, there aren't two times to compare
    const hasTimes = error_type === "conflict" && operation !== "delete" && /:\s*\d{4}-/.test(error_message);
    const differences = differencesOf(this.#row);
    const times = hasTimes ? convertErrorMessageTimezone(error_message).split("\n") : [];
    // with an ordinary blank, so that in large letters the hour moves to the next line as a whole
    const [server, device] = times.map((line) =>
      line
        .slice(line.indexOf(":") + 1)
        .trim()
        .replace("\u00a0", " "),
    );
    const field = (tag: string, text: string, value?: string): Item[] =>
      value
        ? [{ xtype: "klor.field.text", label: translate(tag, text), labelAlign: "top", readOnly: true, value } as Item]
        : [];
    const details = {
      xtype: "klor.button",
      cls: "transparent-button",
      iconCls: "icon-chevron-right",
      iconAlign: "right",
      text: translate("IPAD006_TAG153", "details"),
      handler: () => this.itemDetail(),
    };
    return [
      { xtype: "klor.label", cls: "tools-subheader", text: escapeMarkup(label) },
      {
        xtype: "klor.horizontalpanel",
        cls: "tools-conflict-name",
        valign: "center",
        items: [
          { xtype: "klor.label", flex: 1, text: escapeMarkup(displayValue) },
          ...(recordOpener() ? [details as Item] : []),
        ],
      },
      ...(known ? [{ xtype: "klor.label", text: escapeMarkup(reason ?? "") }] : []),
      ...(differences ? [{ xtype: "klor.label", text: differences }] : []),
      ...field("IPAD006_TAG161", "last modified on mobile device", device),
      ...field("IPAD006_TAG162", "last modified on server", server),
      ...(known
        ? []
        : field("IPAD006_TAG156", "error message", hasTimes ? times.slice(TIMES).join(" ") : error_message)),
    ];
  }

  #choices(): Choice[] {
    const { error_type, operation } = this.#row;
    if (error_type === "conflict") return this.getConflictDataButtons();
    if (error_type !== "error") return [];
    return operation === "insert" ? this.getErrorInsertButtons() : this.getErrorButtons();
  }

  getConflictDataButtons(): Choice[] {
    return [
      { label: translate("IPAD006_TAG160", "Keep My Changes"), value: "CLIENT_OVERRIDE" },
      {
        label: translate("IPAD006_TAG220", "Use Server Version<br/>(Lose My Changes)"),
        value: "SERVER_OVERRIDE",
        price: priceOf(this.#row),
      },
      later(),
    ];
  }

  getErrorInsertButtons(): Choice[] {
    const removal = isFile(this.#row)
      ? translateWords("Remove file permanently")
      : translate("IPAD006_TAG152", "Delete record");
    return [{ label: removal, value: "CLIENT_DELETE" }, later()];
  }

  getErrorButtons(): Choice[] {
    return [
      { label: translate("IPAD006_TAG185", "Retry"), value: "CLIENT_OVERRIDE" },
      {
        label: translate("IPAD006_TAG184", "Restore record from online"),
        value: "SERVER_OVERRIDE",
        price: priceOf(this.#row),
      },
      later(),
    ];
  }

  itemDetail(): void {
    recordOpener()?.showRecord({ key: this.#row.detailId || this.#row.Id });
  }

  async resolveItem(): Promise<void> {
    const choice = { action: this.#choice, record: this.#row };
    const isStored = await request(this.__application, "TOOLSPAGES.UPDATE_CONFLICT", choice);
    if (isStored === false) return tellChoiceNotStored();
    if (isStored === null) await tellChoiceCameLate();
    this.done();
  }
}

function later(): Choice {
  return { label: translate("IPAD006_TAG151", "Decide Later"), value: "" };
}
