import { Event } from "#lib/api";
import { Constants } from "../constants.ts";
import type { FieldChange } from "../engine/fields/page-field.ts";
import {
  type DPXPageField,
  type DPXPagePicklistField,
  DPXPageQuestionField,
  type DPXPageRecordTypeField,
  type Pair,
} from "../engine.ts";

/** Holds the value of a field, as an editor on a screen would. */
export class FieldEditor<Field extends DPXPageField = DPXPageField> {
  /** In the form that the page expects. */
  value: unknown;
  /** Whether its list or calendar is open. */
  isChoosing = false;
  isDestroyed = false;

  constructor(readonly compositionMetamodel: Field) {
    compositionMetamodel.createBinding(
      function (this: FieldEditor, value: unknown) {
        this.show(value);
      } as never,
      function (this: FieldEditor) {
        return this.value;
      } as never,
      this,
    );
  }

  /** Does what happens when the technician types or chooses. */
  change(value: unknown): void {
    this.show(value);
  }

  /** Does what happens when the screen closes. */
  leave(): void {
    this.isDestroyed = true;
    this.compositionMetamodel.unbindContext(this);
    this.compositionMetamodel.releaseEditor();
  }

  protected show(value: unknown): void {
    this.value = value;
  }

  protected tell(type: "CHANGED" | "AFTER_CHANGED", value?: unknown): void {
    this.compositionMetamodel.triggerEvent(new Event(type, undefined, { value }));
  }
}

class CheckBox extends FieldEditor {
  override change(value: unknown): void {
    super.change(value);
    this.tell("CHANGED", String(this.value));
    this.tell("AFTER_CHANGED");
  }

  protected override show(value: unknown): void {
    this.value = value === true || value === "true";
  }
}

class DateEditor extends FieldEditor {
  protected override show(value: unknown): void {
    this.value = String(value ?? "").slice(0, 10);
  }
}

/** Offers other choices when the field that they depend on changes. The current value stays if it is still among them. */
export class PicklistEditor<Field extends DPXPagePicklistField = DPXPagePicklistField> extends FieldEditor<Field> {
  choices: string[];
  /** The last value that was among the choices. */
  #current = "";

  constructor(field: Field) {
    super(field);
    this.choices = this.#choicesFor();
    field.bind("PARENT_CHANGED", this.#offer, this);
    field.bind("AFTER_CHANGED", this.#keep, this);
  }

  get chosen(): string {
    return String((this.value as Pair | undefined)?.key || Constants.NO_VALUE);
  }

  protected allowed(value: string): string {
    return this.choices.includes(value) ? value : Constants.NO_VALUE;
  }

  protected override show(given: unknown): void {
    const before = this.value && this.chosen;
    const value = String((typeof given === "object" ? (given as Pair | null)?.value : given) || Constants.NO_VALUE);
    if (value !== Constants.NO_VALUE) this.#current = value;
    const stored = value === Constants.NO_VALUE ? "" : value;
    this.value = { key: stored, value: stored };
    if (this.chosen !== before) this.updated();
  }

  protected updated(): void {
    this.tell("CHANGED", this.chosen);
  }

  #offer(this: PicklistEditor, { data }: Event<FieldChange>): void {
    this.choices = this.#choicesFor(data);
    if (this.choices.length > 0) this.show(this.allowed(this.#current));
    this.tell("CHANGED", this.chosen);
  }

  #keep(this: PicklistEditor): void {
    this.#current = this.chosen;
  }

  #choicesFor(change?: FieldChange): string[] {
    return this.compositionMetamodel.getPicklistValues(change).map(({ value }) => String(value));
  }
}

/** Holds a text such as "A;C". */
export class MultiPicklistEditor extends PicklistEditor {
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
    this.tell("AFTER_CHANGED");
  }
}

/** The editors by kind of field. All other fields take any text. */
const PLAYED_EDITORS: Record<string, (field: never) => FieldEditor> = {
  boolean: (field) => new CheckBox(field),
  date: (field) => new DateEditor(field),
  picklist: (field) => new PicklistEditor(field),
  "radio button": (field) => new PicklistEditor(field),
  multipicklist: (field) => new MultiPicklistEditor(field),
  "multi-select picklist": (field) => new MultiPicklistEditor(field),
  checkbox: (field) => new MultiPicklistEditor(field),
  recordtype: (field) => new RecordTypeEditor(field),
};

export function editorFor(field: DPXPageField): FieldEditor {
  return PLAYED_EDITORS[kindOf(field)]?.(field as never) ?? new FieldEditor(field);
}

/** The data type, or the question type on a checklist. */
export function kindOf(field: DPXPageField): string {
  return field instanceof DPXPageQuestionField ? field.getQuestionType() : field.datatype;
}
