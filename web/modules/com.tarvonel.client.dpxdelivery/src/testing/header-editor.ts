/*
 * Stands in for the on-screen editors of a page's header fields. An editor binds itself to its
 * field, which pushes values in through `show` and reads them back from `value`, while `change`
 * plays the user's input over the same path. Check boxes and picklists normalise what they are
 * given and raise change events on the field; a plain editor only stores. Picklists also listen to
 * their field to refresh their choices, and `editorFor` picks the class by datatype.
 */
import { Event } from "#lib/api";
import { Constants } from "../constants.ts";
import type { FieldChange } from "../engine/page-field.ts";
import type { DPXPageField, DPXPagePicklistField, DPXPageRecordTypeField, Pair } from "../engine.ts";

/** Holds the value of a header field, as an editor on a screen would. */
export class HeaderEditor<Field extends DPXPageField = DPXPageField> {
  /** In the form in which the page takes it. */
  value: unknown;

  constructor(readonly compositionMetamodel: Field) {
    // Both functions run with this editor as `this`, so an overridden `show` normalises values
    // from the model as well as typed ones.
    compositionMetamodel.createBinding(
      function (this: HeaderEditor, value: unknown) {
        this.show(value);
      } as never,
      function (this: HeaderEditor) {
        return this.value;
      } as never,
      this,
    );
  }

  /** As when the technician types or chooses. */
  change(value: unknown): void {
    this.show(value);
  }

  protected show(value: unknown): void {
    this.value = value;
  }

  protected tell(type: "CHANGED" | "AFTER_CHANGED", value?: unknown): void {
    this.compositionMetamodel.triggerEvent(new Event(type, undefined, { value }));
  }
}

class CheckBox extends HeaderEditor {
  override change(value: unknown): void {
    super.change(value);
    this.tell("CHANGED", String(this.value));
    this.tell("AFTER_CHANGED");
  }

  protected override show(value: unknown): void {
    // Anything but true or the exact text "true", so also null or undefined, counts as unchecked.
    this.value = value === true || value === "true";
  }
}

/** Offers other choices when the field changes on which they depend, and keeps the present one if it is among them. */
export class PicklistEditor<Field extends DPXPagePicklistField = DPXPagePicklistField> extends HeaderEditor<Field> {
  choices: string[];
  /** The last one that was a choice. */
  #current = "";

  constructor(field: Field) {
    super(field);
    this.choices = this.#choicesFor();
    field.bind("PARENT_CHANGED", ({ data }: Event<FieldChange>) => {
      this.choices = this.#choicesFor(data);
      // With "B" remembered and new choices X and Y, the value is emptied but `#current` stays
      // "B", so a later parent change that offers "B" again restores it, unless AFTER_CHANGED came
      // in between. If there are no choices at all, the value is left as it is.
      if (this.choices.length > 0) this.show(this.allowed(this.#current));
      this.tell("CHANGED", this.chosen);
    });
    field.bind("AFTER_CHANGED", () => {
      this.#current = this.chosen;
    });
  }

  get chosen(): string {
    return String((this.value as Pair | undefined)?.key || Constants.NO_VALUE);
  }

  protected allowed(value: string): string {
    return this.choices.includes(value) ? value : Constants.NO_VALUE;
  }

  protected override show(given: unknown): void {
    // Undefined until a first value is held, so the first `show` reports an update even if that
    // value is empty.
    const before = this.value && this.chosen;
    const value = String((typeof given === "object" ? (given as Pair | null)?.value : given) || Constants.NO_VALUE);
    if (value !== Constants.NO_VALUE) this.#current = value;
    // The pair holds "" for no value, and `chosen` turns that back into NO_VALUE.
    const stored = value === Constants.NO_VALUE ? "" : value;
    this.value = { key: stored, value: stored };
    if (this.chosen !== before) this.updated();
  }

  protected updated(): void {
    this.tell("CHANGED", this.chosen);
  }

  #choicesFor(change?: FieldChange): string[] {
    return this.compositionMetamodel.getPicklistValues(change).map(({ value }) => String(value));
  }
}

/** Holds a text such as "A;C". */
class MultiPicklistEditor extends PicklistEditor {
  protected override allowed(value: string): string {
    return value
      .split(";")
      .filter((part) => this.choices.includes(part))
      .join(";");
  }
}

class RecordTypeEditor extends PicklistEditor<DPXPageRecordTypeField> {
  protected override updated(): void {
    super.updated();
    this.compositionMetamodel.triggerRecordTypeChanged(new Event("CHANGED", undefined, { value: this.chosen }));
    // Makes the listener in PicklistEditor remember this choice, even an empty one.
    this.tell("AFTER_CHANGED");
  }
}

const EDITORS: Record<string, (field: never) => HeaderEditor> = {
  boolean: (field) => new CheckBox(field),
  picklist: (field) => new PicklistEditor(field),
  multipicklist: (field) => new MultiPicklistEditor(field),
  recordtype: (field) => new RecordTypeEditor(field),
};

export function editorFor(field: DPXPageField): HeaderEditor {
  // Datatypes without an entry get the plain editor, which raises no events.
  return EDITORS[field.datatype]?.(field as never) ?? new HeaderEditor(field);
}
