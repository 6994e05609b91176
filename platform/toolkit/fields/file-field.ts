import type { Accessors, Defaults } from "../core/configurable.ts";
import { Field, type FieldOptions } from "./field.ts";

export interface FileFieldOptions extends FieldOptions {
  /** The types of files that can be chosen, as in the `accept` attribute: "image/*". */
  accept?: string;
  multiple?: boolean;
}

/** Lets people choose files of the device. Fires "change" (field, files). */
export interface FileField extends Accessors<Omit<FileFieldOptions, keyof FieldOptions>> {
  readonly __settings: FileFieldOptions;
}
export class FileField extends Field<FileFieldOptions> {
  static override readonly options: Defaults<FileField> = { ...Field.options, accept: "", multiple: false };

  protected __createInput(): HTMLElement {
    return Object.assign(document.createElement("input"), { type: "file", className: "x-file" });
  }

  get #chooser(): HTMLInputElement {
    return this.inputElement as HTMLInputElement;
  }

  override initialize(): void {
    super.initialize();
    this.inputElement.addEventListener("change", () => this.setValue(this.getFiles()), { signal: this.__lifetime });
  }

  getFiles(): File[] {
    return [...(this.#chooser.files ?? [])];
  }

  protected updateAccept(accept: string): void {
    this.#chooser.accept = accept;
  }

  protected updateMultiple(isMultiple: boolean): void {
    this.#chooser.multiple = isMultiple;
  }

  /** Only a person can choose files; code can only clear the choice. */
  protected __showValue(value: unknown): void {
    if (!value) this.#chooser.value = "";
  }

  override getReadOnlyValue(value: unknown): unknown {
    return ((value ?? []) as File[]).map(({ name }) => name).join(", ");
  }
}

/** A value that belongs to a form but isn't shown. */
export class HiddenField extends Field {
  static override readonly options: Defaults<HiddenField> = { ...Field.options, hidden: true };

  protected __createInput(): HTMLElement {
    return Object.assign(document.createElement("input"), { type: "hidden" });
  }

  protected __showValue(value: unknown): void {
    (this.inputElement as HTMLInputElement).value = String(value ?? "");
  }
}
