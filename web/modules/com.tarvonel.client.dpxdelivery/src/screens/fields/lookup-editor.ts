import { escapeMarkup } from "#lib/utils";
import { KLORLookupField } from "#toolkit/shared/form";
import { isWriting } from "#toolkit/toolkit";
import type { DPXPageField, Pair } from "../../engine.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.field.lookup": typeof LookupField;
  }
}

/** The name of another record. If the field is read-only and the device has the record, the name is a link to it. */
export class LookupField extends KLORLookupField {
  compositionMetamodel?: DPXPageField;
  #leadsOn = false;

  override initialize(): void {
    super.initialize();
    this.__input.addEventListener("keydown", (event) => this.#searchByLetter(event), { signal: this.__lifetime });
  }

  /** The search opens at once and takes the focus, so that this letter and all further ones go there. */
  #searchByLetter(event: KeyboardEvent): void {
    const isFixed = this.getReadOnly() || this.getDisabled();
    if (isWriting(event) && event.key !== " " && !isFixed) this.fire("ontap", this, this.getValueHandler());
  }

  override setValueHandler(given: unknown): void {
    const value = named(given);
    this.#leadsOn = isOnDevice(value);
    this.toggleCls("dpx-lookupfield-disabled", !this.#leadsOn);
    this.toggleCls("klor-lookup-navigate", this.#leadsOn && this.getReadOnly() === true);
    super.setValueHandler(value);
    this.updateReadOnlyValue(); // a different record may have the same name, but not be on the device
  }

  override getReadOnlyValue(value: unknown): string {
    return this.#leadsOn ? super.getReadOnlyValue(value) : escapeMarkup(String(value ?? ""));
  }
}

/** A new record that wasn't sent yet may have no name, so its id is shown instead. */
function named(value: unknown): unknown {
  const { key, value: name } = (value ?? {}) as Partial<Pair>;
  return !name && String(key ?? "").includes("_local_") ? { ...(value as Pair), value: key } : value;
}

function isOnDevice(value: unknown): boolean {
  if (typeof value !== "object" || !value) return Boolean(value);
  const { value: name, isNameSyncData } = value as Pair;
  return Boolean(name) && !isNameSyncData;
}
