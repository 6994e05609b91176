import { type Defaults, type Panel, SelectField, type SelectFieldOptions } from "#toolkit/toolkit";
import { KLORModel } from "../data/lists.ts";
import { shareWidget } from "../vocabulary.ts";
import type { Reference } from "./lookup-field.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.field.select": typeof KLORSelect;
    "klor.field.picklist": typeof KLORPicklistField;
    "klor.field.recordtype": typeof KLORRecordTypeField;
    "klor.picklist.model": typeof KLORPicklistModel;
  }
}

/** One choice of a picklist: the text shown, and the code that is stored. */
export class KLORPicklistModel extends KLORModel {
  static override readonly fields = [
    { name: "label", type: "string" },
    { name: "value", type: "string" },
  ];
}

/** The code that stands for no choice. */
export const NO_VALUE = "noValue";

export class KLORSelect<Options extends SelectFieldOptions = SelectFieldOptions> extends SelectField<Options> {}

export interface PicklistOptions extends SelectFieldOptions {
  /** The value for "no choice". The field only keeps it for screens. */
  emptyValue?: unknown;
}

/** One choice out of a list. */
export class KLORPicklistField<Options extends PicklistOptions = PicklistOptions> extends KLORSelect<Options> {
  static override readonly options: Defaults<KLORPicklistField> = {
    ...KLORSelect.options,
    valueField: "value",
    displayField: "label",
    cls: "klor-picklist-field",
    emptyValue: "",
  };

  /** Takes a value from a screen, either alone or within an object. */
  setValueHandler(value: unknown): void {
    this.emptyReadonlyTag = this.__emptyReadonlyTag;
    this.setValue(value !== null && typeof value === "object" ? (value as { value: unknown }).value : value);
  }

  /** Returns the chosen code with its label. */
  getValueHandler(): Reference {
    const code = this.getValue() ?? "";
    return { key: code === NO_VALUE ? "" : code, value: this.getRecord()?.get("label") ?? code };
  }

  /** Shows "no choice" as a placeholder, since it isn't a value. */
  protected override __showValue(value: unknown): void {
    const none = value === NO_VALUE && this.__textOf(value);
    if (none) this.setPlaceHolder(String(none));
    super.__showValue(none ? "" : value);
  }

  override getReadOnlyValue(_value?: unknown): unknown {
    const code = this.getValue();
    return code === NO_VALUE ? "" : this.__textOf(code);
  }

  protected override __createOverlay(...args: Parameters<SelectField["__createOverlay"]>): Panel {
    const overlay = super.__createOverlay(...args);
    overlay.addCls("klor-picklist-overlay");
    return overlay;
  }
}

export class KLORRecordTypeField extends KLORPicklistField {}

shareWidget("controls.form.KLORPicklistModel", "klor.picklist.model", KLORPicklistModel);
shareWidget("controls.form.KLORSelect", "klor.field.select", KLORSelect);
shareWidget("controls.form.KLORPicklistField", "klor.field.picklist", KLORPicklistField);
shareWidget("controls.form.KLORRecordTypeField", "klor.field.recordtype", KLORRecordTypeField);
