import type { AbstractApplication } from "#lib/api";
import { KLOR } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { Configurable, type Field } from "#toolkit/toolkit";
import type { DPXPageField, DPXPageReferenceField, Getter, Pair, Setter } from "../../engine.ts";
import { openRecord } from "../open-record.ts";
import type { TransactionView } from "../transaction-view.ts";

/** An editor on the screen. Some use a different format for values that they exchange with the page. */
export interface FieldEditor extends Field {
  compositionMetamodel?: DPXPageField;
  setValueHandler?: Setter;
  getValueHandler?: Getter;
}

/** What a tap on a field opens. */
export abstract class FieldTaps extends Configurable<{ id?: string }> {
  abstract getView(): TransactionView;

  /** Opens a long text on a screen of its own, for reading or editing. */
  onTextAreaTap(field: DPXPageField, editor: FieldEditor & { isBarCodeAppendEnabled?: boolean }): void {
    const { fieldLabel: title, fieldName, charLength: maxLength } = field;
    const options = { title, text: editor.getValue(), fieldName };
    const { isBarCodeAppendEnabled } = editor;
    if (editor.getReadOnly() || editor.getDisabled()) this.#open("viewtext", options);
    else this.#open("edittext", { ...options, field, maxLength, isBarCodeAppendEnabled });
  }

  onUrlTap(_field: DPXPageField, editor: FieldEditor): void {
    follow(editor, (device, link) => request(device, "DPXDELIVERY.OPEN_BROWSER", { link }));
  }

  onTelephoneTap(_field: DPXPageField, editor: FieldEditor): void {
    follow(editor, (device, phone) => request(device, "DPXDELIVERY.OPEN_TELEPHONE", { phone }));
  }

  onSMSTap(_field: DPXPageField, editor: FieldEditor): void {
    follow(editor, (device, phone) => request(device, "DPXDELIVERY.OPEN_SMS", { phone }));
  }

  onEmailTap(_field: DPXPageField, editor: FieldEditor): void {
    follow(editor, (device, address) => request(device, "DPXDELIVERY.OPEN_EMAIL", { address }));
  }

  /** Opens the record that the field refers to, or a search if the field can be edited. */
  onLookupTap(field: DPXPageReferenceField, editor: FieldEditor, value?: Pair): void {
    if (!editor.getReadOnly()) {
      const page = this.getView();
      if (!page.__disabled) page.currentLookupField = field;
      this.#open("lookup", { currentLookupField: field, value });
    } else if (value?.key && !value.isNameSyncData) {
      void openRecord(this.getView(), String(value.key));
    }
  }

  /** A second tap does nothing until the screen has closed again. */
  #open(view: string, options: Record<string, unknown>): void {
    const page = this.getView();
    if (page.__disabled) return;
    page.__disabled = true;
    try {
      page.showViewInDialog({ view, options });
    } catch (reason) {
      page.__disabled = false;
      throw reason;
    }
  }
}

/** Follows the link in a read-only field. A field that can be edited has none. */
function follow(editor: FieldEditor, open: (device: AbstractApplication, value: string) => unknown): void {
  const value = editor.getStored();
  const application = KLOR.getCurrentApplication();
  if (editor.getReadOnly() && value && application) open(application, String(value));
}
