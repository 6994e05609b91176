/*
 * Reads a few more fields of a record on request and shows them in a panel beside the tapped icon.
 * A tap leads from reading the data, through labels and formatted values, to the open panel. One
 * flag covers this whole path, so further taps on the same instance are ignored until the panel is
 * hidden or the attempt has ended without one.
 */
import { isEmpty, KLOR } from "#lib/utils";
import type { DPXPageReferenceField } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translatePageWords } from "#toolkit/core/texts";
import { cellText } from "#toolkit/fields/cell-texts";
import type { Component } from "#toolkit/toolkit";

/** Shows more fields of a record in the lookup, without choosing it. Only one bubble is open at a time. */
export class InfoBubble {
  /**
   * True from the tap until the bubble is hidden, so also while the data is still being read.
   */
  #isWanted = false;

  constructor(private readonly field: DPXPageReferenceField) {}

  /** Shows the bubble beside the icon that was tapped, unless the icon has disappeared in the meantime. */
  async show(recordId: string, icon: Component): Promise<void> {
    if (this.#isWanted) return;
    this.#isWanted = true;
    const entries = await this.#read(recordId);
    // Both cases end without a panel, so no "hide" event would reset the flag. If it stayed true,
    // later taps would do nothing.
    if (!entries || icon.isDestroyed) this.#isWanted = false;
    else this.#open(entries, icon);
  }

  async #read(recordId: string): Promise<{ label: string; value: unknown }[] | undefined> {
    const { objectName, namedSearchId, owner } = this.field;
    try {
      const { bubbleinfo } = await request(owner.root.getDeliveryEngine(), "DPXDELIVERY.GET_BUBBLEDATA", {
        RecordId: recordId,
        ObjectName: objectName,
        LookupRecordId: namedSearchId,
      });
      // Labels and field types are looked up in this description below, so it has to be there
      // first.
      await owner.root.describeObject(objectName);
      return bubbleinfo
        .filter(({ value }) => !isEmpty(value))
        .map(({ key, value }) => ({ label: owner.root.getLabel(objectName, key), value: this.#textOf(key, value) }));
    } catch {
      KLOR.Msg.toast({ text: translatePageWords("This record could not be read. Please try again.") });
      return undefined;
    }
  }

  /** Formats a value as the lookup's rows do. */
  #textOf(fieldName: string, value: unknown): unknown {
    const { objectName, owner } = this.field;
    const {
      dataType: datatype = "",
      scale = 0,
      picklistValues = [],
    } = owner.root.getFieldInfoFromName(objectName, fieldName) ?? {};
    // With a choice { value: "2", label: "High" }, the value "2" is shown as "High". A value that
    // is not among the choices is shown as it is.
    if (datatype === "picklist") return picklistValues.find((choice) => choice.value === value)?.label ?? value;
    return cellText({ datatype, scale }, value);
  }

  #open(entries: { label: string; value: unknown }[], icon: Component): void {
    const bubble = KLOR.create<KLORPanel>("klor.panel", {
      itemId: "bubblePanel",
      cls: "dpx-bubble",
      scrollable: "vertical",
      hideOnMaskTap: true,
      items: entries.map(({ label, value }) => ({
        xtype: "klor.field.text",
        label,
        labelAlign: "top",
        value,
        readOnly: true,
      })),
    });
    bubble.on("hide", () => {
      this.#isWanted = false;
      // The panel is still busy with its own "hide" event here, so it is destroyed after the
      // current call has ended.
      setTimeout(() => bubble.destroy());
    });
    bubble.showBy(icon, "cr-cl?");
  }
}
