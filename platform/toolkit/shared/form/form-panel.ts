/*
 * Builds a form from a record: each visible field gets an editor that suits its type and starts
 * with the stored value or the field's default. Input stays in the editors until `getData` or
 * `commitChanges` writes it to the record. Changes and keys start a delayed comparison of the
 * editors with their original values, which decides whether the form counts as dirty. An editor's
 * "action" event commits the form.
 */
import { KLOR } from "#lib/utils";
import type { ContainerOptions, Defaults, Field, FieldOptions, Model, ModelField } from "#toolkit/toolkit";
import { KLORContainer } from "../controls/panels.ts";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.form": typeof KLORFormPanel;
  }
}

export interface FormOptions extends ContainerOptions {
  data?: Model;
  labelAlign?: FieldOptions["labelAlign"];
}

/**
 * From a field's type to the class of its editor. A type that isn't listed gets a plain text
 * field.
 */
const EDITORS: Record<string, string> = {
  double: "klor.field.double",
  float: "klor.field.double",
  int: "klor.field.number",
  currency: "klor.field.currency",
  percent: "klor.field.percent",
  textarea: "klor.field.textarea",
  email: "klor.field.email",
  phone: "klor.field.phone",
  url: "klor.field.url",
  boolean: "klor.field.checkbox",
  reference: "klor.field.lookup",
  picklist: "klor.field.picklist",
  recordtype: "klor.field.recordtype",
  multipicklist: "klor.field.multipicklist",
  datetime: "klor.field.datetime",
  date: "klor.field.date",
};

/** Milliseconds. After a burst of keys and the change at its end, the editors are compared only once. */
const LOOK_AFTER = 50;

/** Edits one record, with an editor for each of its visible fields. Fires "isdirty" (form, flag) and "commited" (form). */
export class KLORFormPanel extends KLORContainer<FormOptions> {
  static override readonly options: Defaults<KLORFormPanel> = {
    ...KLORContainer.options,
    layout: "vbox",
    data: undefined,
  };

  readonly labelAlign: FieldOptions["labelAlign"] = "left";
  editors: Field[] = [];
  isDirty = false;

  /**
   * Fills the existing editors and builds no new ones, so the record needs the same fields as the
   * one before. The values are shown first, because the reset takes what the editors then hold as
   * the originals.
   */
  protected updateData(record: Model): void {
    for (const editor of this.editors) editor.showStored(record.get(editor.getName()!));
    this.resetOriginalValues();
  }

  /**
   * Read from the option each time, so that a replaced record is used at once.
   */
  get #record(): Model {
    return this.readOption("data") as Model;
  }

  override initialize(): void {
    super.initialize();
    if (!this.#record) throw new Error('A "klor.form" needs "data", the record that it edits');
    this.editors = this.#record
      .getFields()
      .filter((field) => !field.hidden && field.name !== "id" && field.type !== "hidden")
      .map((field) => this.#createEditor(field));
  }

  #createEditor(fieldDef: ModelField): Field {
    const { name, type = "", label, required, readOnly, defaultValue } = fieldDef;
    const stored = this.#record.get(name);
    // Zero and false count as stored values: a stored false stays false even if the default is
    // true.
    const isEmpty = stored === "" || stored === null || stored === undefined;
    const value = isEmpty ? (defaultValue ?? stored) : stored;
    const editor = KLOR.create<Field>(EDITORS[type] ?? "klor.field.text", {
      fieldDef,
      name,
      label,
      required,
      readOnly,
      value,
      labelAlign: this.labelAlign,
    });
    editor.showStored(value); // checks a box, and shows a reference by its name
    // Comes after the value is shown, so a default that was filled in doesn't count as a change.
    // The listeners follow last and don't hear this setup.
    editor.resetOriginalValue();
    editor.on("action", this.__onEditorAction, this);
    editor.on("change", this.__onEditorChange, this);
    editor.on("keyup", this.__onEditorChange, this);
    return this.add<Field>(editor);
  }

  __onEditorAction(): void {
    this.commitChanges();
  }

  __onEditorChange(): void {
    // The form's id is part of the job's name, which keeps the jobs of two forms apart.
    KLOR.timer.job(`${this.getId()}.onchange`, LOOK_AFTER, () => {
      // The form may be gone by the time the delay is over.
      if (this.isDestroyed) return;
      const isDirty = this.editors.some((editor) => editor.isDirty());
      // Tells listeners only when the state flips: the first changed letter reports true, further
      // ones nothing, and going back to the original text reports false.
      if (isDirty !== this.isDirty) this.setIsDirty(isDirty);
    });
  }

  getEditors(): Field[] {
    return this.editors;
  }

  getIsDirty(): boolean {
    return this.isDirty;
  }

  setIsDirty(isDirty: boolean): void {
    this.isDirty = this.applyIsDirty(isDirty);
  }

  /** Called before the flag is set, so listeners still see the old one. */
  protected applyIsDirty(isDirty: boolean): boolean {
    this.fire("isdirty", this, isDirty);
    return isDirty;
  }

  forEachEditor(callback: (editor: Field, index: number) => unknown, context?: unknown): void {
    KLOR.array.forEach(this.editors, callback, context);
  }

  /** Returns the record with the values of the editors. */
  getData(): Model {
    // Writes into the form's own record, not into a copy. The originals stay, so a changed editor
    // still counts as dirty.
    for (const editor of this.editors) this.#record.set(editor.getName()!, editor.getStored());
    return this.#record;
  }

  reset(): void {
    // Affects the editors alone and writes nothing to the record.
    for (const editor of this.editors) editor.reset();
  }

  commitChanges(): void {
    this.getData();
    this.resetOriginalValues();
    // Fired last, so listeners find the new values in the record and the editors already measured
    // against them.
    this.fire("commited", this);
  }

  resetOriginalValues(): void {
    for (const editor of this.editors) editor.resetOriginalValue();
  }
}

shareWidget("controls.form.KLORFormPanel", "klor.form", KLORFormPanel);
