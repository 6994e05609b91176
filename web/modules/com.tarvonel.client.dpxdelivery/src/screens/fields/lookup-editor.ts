import { escapeMarkup } from "#lib/utils";
import { isWriting } from "#toolkit/toolkit";
import { KLORLookupField } from "#toolkit/touch/form";
import type { DPXPageField, Pair } from "../../engine.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.field.lookup": typeof LookupField;
  }
}

/** The name of another record. Where it can't be changed, it is a link to that record, if the device has it. */
export class LookupField extends KLORLookupField {
  compositionMetamodel?: DPXPageField;
  #leadsOn = false;

  protected override initialize(): void {
    super.initialize();
    this.input.addEventListener("keydown", (event) => this.#searchByLetter(event), { signal: this.lifetime });
  }

  /** The search opens at once and has the keyboard: the letter and all that follow go there. */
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
    this.updateReadOnlyValue(); // another record may have the same name
  }

  override getReadOnlyValue(value: unknown): string {
    return this.#leadsOn ? super.getReadOnlyValue(value) : escapeMarkup(String(value ?? ""));
  }
}

/** A record that was made here and not sent yet may have no name: its id stands in for it. */
function named(value: unknown): unknown {
  const { key, value: name } = (value ?? {}) as Partial<Pair>;
  return !name && String(key ?? "").includes("_local_") ? { ...(value as Pair), value: key } : value;
}

function isOnDevice(value: unknown): boolean {
  if (typeof value !== "object" || !value) return Boolean(value);
  const { value: name, isNameSyncData } = value as Pair;
  return Boolean(name) && !isNameSyncData;
}
