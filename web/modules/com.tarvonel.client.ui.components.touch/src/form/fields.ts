/**
 * The fields that answer or tell something else on phones than on tablets. Record pages have editors of their own, which are the
 * same on both.
 */
import { Event } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { Signature as SharedSignature } from "#toolkit/shared/controls/signature";
import * as shared from "#toolkit/shared/form";
import { type Defaults, define } from "#toolkit/toolkit";

/** Gives numbers, so that a screen can add them up, and an empty text if there is none. */
class KLORNumberField extends shared.KLORNumberField {
  override getValue(): unknown {
    return numberIn(this.getRawValue());
  }

  protected override __toldAs(value: unknown): unknown {
    return numberIn(value);
  }

  /** Also replaces a number out of range, unless somebody is correcting it. */
  override setValue(value: unknown): void {
    const isLeft = this.getIsInvalid() && document.activeElement !== this.__input;
    if (isLeft) this.__input.value = "";
    super.setValue(value);
    if (isLeft) this.__showValue(this.getRawValue());
  }
}

class KLORDoubleField extends KLORNumberField {
  static override readonly options: Defaults<KLORDoubleField> = shared.KLORDoubleField.options;

  /** Here 0 keeps all decimals, too. */
  protected applyPrecision(precision: number | null): number | null {
    return precision || null;
  }
}

class KLORCurrencyField extends KLORDoubleField {
  static override readonly options: Defaults<KLORCurrencyField> = shared.KLORCurrencyField.options;
}

class KLORPercentField extends KLORDoubleField {
  static override readonly options: Defaults<KLORPercentField> = {
    ...KLORDoubleField.options,
    precision: 2,
    minValue: 0,
    maxValue: 100,
  };
}

class KLORNumberSpinnerField extends shared.KLORNumberSpinnerField {
  protected override __toldAs(value: unknown): unknown {
    return numberIn(value);
  }
}

function numberIn(kept: unknown): unknown {
  const number = Number.parseFloat(String(kept));
  return Number.isNaN(number) ? (kept ?? "") : number;
}

/** Answers exactly the moment that it was given, or an empty text if there is none. Tells dates. */
class KLORDateTimeField extends shared.KLORDateTimeField {
  override getValue(): unknown {
    return super.getValue() ?? (this.getReturnType() === "string" ? "" : undefined);
  }

  protected override __toldAs(value: unknown): unknown {
    return this.__readDate(value);
  }

  protected override __readDate(value: unknown): Date | undefined {
    if (!value || !(value instanceof Date || typeof value === "string")) return undefined;
    return this.getDateOnly() ? super.__readDate(value) : DatetimeUtil.parseGMTDate(value);
  }
}

class KLORDateField extends KLORDateTimeField {
  static override readonly options: Defaults<KLORDateField> = shared.KLORDateField.options;

  protected override get __defaultFormat(): string {
    return DatetimeUtil.getDefaultDateFormat();
  }
}

/** Keeps the order in which the records were chosen. */
class KLORMultiPicklistField extends shared.KLORMultiPicklistField {
  override getValueFromRecords(value: unknown): unknown {
    if (!Array.isArray(value)) return super.getValueFromRecords(value);
    return [...new Set(value.flatMap((each) => super.getValueFromRecords([each])))];
  }
}

/** Takes references as a form holds them, and gives them back. */
class KLORLookupField extends shared.KLORLookupField {
  override showStored(value: unknown): void {
    this.setValueHandler(value);
  }

  /** A text stands for a reference whose id and name are the same. */
  override getStored(): unknown {
    const reference = this.getValueHandler();
    return reference?.key === reference?.value ? reference?.value : reference;
  }
}

/** A tap writes to the address. */
class KLOREmailField extends shared.KLOREmailField {
  override getReadOnlyValue(value: unknown): string {
    return shared.linkTo(value, `mailto:${value}`);
  }

  override onreadonlytap(): void {
    const address = this.getStored();
    if (address) openOnDevice("DPXDELIVERY.OPEN_EMAIL", { address });
  }
}

/** A tap calls the number. */
class KLORPhoneField extends shared.KLORPhoneField {
  override getReadOnlyValue(value: unknown): string {
    return shared.linkTo(value, `tel:${value}`);
  }

  override onreadonlytap(): void {
    const phone = this.getStored();
    if (phone) openOnDevice("DPXDELIVERY.OPEN_TELEPHONE", { phone });
  }
}

function openOnDevice(type: string, request: object): void {
  const application = KLOR.getCurrentApplication();
  application?.triggerEvent(new Event(type, application, { request }));
}

/** Has a link as long as there is something behind it: more text, or the dialog in which it is edited. */
class KLORTextAreaFieldExtended extends shared.KLORTextAreaFieldExtended {
  override showLink(isCut: boolean): void {
    super.showLink(isCut || !this.getReadOnly());
  }

  override onreadonlytap(): void {
    if (this.isCut || !this.getReadOnly()) super.onreadonlytap();
  }
}

/** Counts as disabled while it is read-only. It can still be reached and read. */
class KLORCheckboxField extends shared.KLORCheckboxField {
  override readOption(name: string): unknown {
    return (name === "disabled" && this.getReadOnly()) || super.readOption(name);
  }
}

/** Null says that nobody has signed. */
class Signature extends SharedSignature {
  override getSignature(): string | null {
    return super.getSignature() ?? null;
  }
}

const controls = "com.tarvonel.client.ui.components.touch.controls";
define(`${controls}.form.KLORNumberField`, "klor.field.number", KLORNumberField);
define(`${controls}.form.KLORDoubleField`, "klor.field.double", KLORDoubleField);
define(`${controls}.form.KLORCurrencyField`, "klor.field.currency", KLORCurrencyField);
define(`${controls}.form.KLORPercentField`, "klor.field.percent", KLORPercentField);
define(`${controls}.form.KLORNumberSpinnerField`, "klor.field.numberspinner", KLORNumberSpinnerField);
define(`${controls}.form.KLORDateTimeField`, "klor.field.datetime", KLORDateTimeField);
define(`${controls}.form.KLORDateField`, "klor.field.date", KLORDateField);
define(`${controls}.form.KLORMultiPicklistField`, "klor.field.multipicklist", KLORMultiPicklistField);
define(`${controls}.form.KLORLookupField`, "klor.field.lookup", KLORLookupField);
define(`${controls}.form.KLOREmailField`, "klor.field.email", KLOREmailField);
define(`${controls}.form.KLORPhoneField`, "klor.field.phone", KLORPhoneField);
define(`${controls}.form.KLORTextAreaFieldExtended`, "klor.field.textareaextended", KLORTextAreaFieldExtended);
define(`${controls}.form.KLORCheckboxField`, "klor.field.checkbox", KLORCheckboxField);
define(`${controls}.impl.Signature`, "klor.signature", Signature);
