import { KLORContainer } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import {
  type Accessors,
  type ContainerOptions,
  type Defaults,
  define,
  type Field,
  type ItemSettings,
  type Model,
} from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "dpx.editablewidgetcell": typeof EditableWidgetCell;
  }
}

export interface EditableCellOptions extends ContainerOptions {
  record: Model;
  fieldName?: string;
  /** The field that shows the value. */
  editor: ItemSettings;
}

/** A field in a line. A tap makes it editable. The line gets the new value when the focus leaves the field. */
export interface EditableWidgetCell extends Accessors<Required<Pick<EditableCellOptions, "fieldName">>> {}
export class EditableWidgetCell extends KLORContainer<EditableCellOptions> {
  static override readonly options: Defaults<EditableWidgetCell> = { ...KLORContainer.options, fieldName: "name" };

  #editor!: Field;
  #isShowing = false;

  override initialize(): void {
    super.initialize();
    const { record, editor } = this.__settings;
    this.#editor = this.add<Field>({ ...editor, readOnly: true });
    this.#show();
    record.on("change", this.#show, this);
    // a choice from a list may arrive after the field has lost the focus
    this.#editor.on("change", () => this.#editor.getReadOnly() && this.#store());
    const { __lifetime: signal } = this;
    this.element.addEventListener("click", (event) => this.#edit(event), { signal, capture: true });
    this.element.addEventListener("focusout", () => this.#leave(), { signal });
  }

  #show(): void {
    this.#isShowing = true;
    this.#editor.showStored(this.__settings.record.get(this.getFieldName()));
    this.#editor.resetOriginalValue(); // may differ from the record's: an editor of times has no seconds
    this.#isShowing = false;
  }

  #edit(event: MouseEvent): void {
    if (!this.#editor.getReadOnly()) return;
    event.stopPropagation();
    this.#editor.setReadOnly(false);
    this.#editor.focus();
    this.fire("celltap", this, event, event.target);
  }

  #leave(): void {
    if (this.#editor.getReadOnly()) return;
    this.#store();
    this.#editor.setReadOnly(true);
  }

  /** A page's line also has the pair that was read, which a save would prefer to the new value. */
  #store(): void {
    if (this.#isShowing || !this.#editor.isDirty()) return;
    const name = this.getFieldName();
    this.__settings.record.set({ [name]: this.#editor.getStored(), [`${name}__key`]: null });
  }

  override destroy(): void {
    this.__settings.record.un("change", this.#show, this);
    super.destroy();
  }
}

const columndeffactory = "com.tarvonel.client.dpxdelivery.ui.largemodern.columndeffactory";
define(`${columndeffactory}.EditableWidgetCell`, "dpx.editablewidgetcell", EditableWidgetCell);
