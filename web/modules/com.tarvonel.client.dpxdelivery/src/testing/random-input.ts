import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import { type ChosenRecord, type DPXPageField, DPXPageReferenceField } from "../engine.ts";
import { chosenRecordOf } from "../screens/lookup/chosen-record.ts";
import { type FieldEditor, kindOf, MultiPicklistEditor, PicklistEditor } from "./field-editor.ts";

/** Typical texts, and texts that may get lost or do damage on their way. */
const TEXTS = [
  "Pumpe für Ärzte",
  `He said "stop" & 'go'`,
  "First line\nSecond line",
  "Dicht 🔧👍🏽",
  "50 % of 1/2\\3",
  "<b>loud</b> {{Name}}",
  "Robert'); DROP TABLE Account; --",
  "漏水",
  "a;b?c:d $1 $& null",
];

/** Generates input that a technician might put into fields. */
export class RandomInput {
  #count = 0;

  constructor(private readonly chance: Chance) {}

  /** Returns a function that changes the editor's value. Required fields are never emptied: screens wouldn't save that. */
  async for(editor: FieldEditor): Promise<() => void> {
    const { compositionMetamodel: field } = editor;
    const isCompleted = field.fieldName.includes("EndDateTime"); // visits without an end get one when they are saved
    const isEmptied = !isRequired(field) && !isCompleted && this.chance.happens(0.1);
    if (!(field instanceof DPXPageReferenceField)) {
      const isFilled = !isEmptied || ["boolean", "recordtype"].includes(kindOf(field)); // lines keep a record type
      const value = isFilled ? this.#valueFor(editor) : "";
      return () => editor.change(value);
    }
    const found = isEmptied ? [] : await this.#lookUp(field);
    if (found.length === 0) return () => isRequired(field) || editor.change(null);
    const record = this.chance.one(found);
    return () => {
      const chosen = chosenRecordOf(record, field);
      editor.change(chosen.Id__key);
      field.owner.executeFieldMappings(field, chosen);
    };
  }

  /** Prefers the first and last records, since people often work on the same few. */
  oneOf<Item>(records: readonly Item[]): Item | undefined {
    return this.chance.one(this.chance.happens(0.6) ? [...records.slice(0, 2), ...records.slice(-2)] : records);
  }

  /** Never returns the same text twice. */
  text(length: number): string {
    const text = `${++this.#count} ${this.chance.one(TEXTS)}`;
    return length ? text.slice(0, length).replace(/[\uD800-\uDBFF]$/, "") : text;
  }

  #valueFor(editor: FieldEditor): unknown {
    const { compositionMetamodel: field } = editor;
    if (editor instanceof PicklistEditor) {
      const choices = editor.choices.filter((choice) => choice !== "noValue");
      if (choices.length === 0) return "";
      if (!(editor instanceof MultiPicklistEditor)) return this.chance.one(choices);
      const chosen = choices.filter(() => this.chance.happens(0.5));
      return (chosen.length > 0 ? chosen : choices).join(";");
    }
    switch (kindOf(field)) {
      case "boolean":
        return this.chance.happens(0.5);
      case "int":
      case "number":
      case "double":
      case "currency":
      case "percent":
        return this.#number(field);
      case "date":
        return this.#moment().slice(0, 10);
      case "datetime":
        return this.#moment();
      case "time":
        return this.#moment().slice(11, 16);
      default:
        return this.text(field.charLength);
    }
  }

  async #lookUp(field: DPXPageReferenceField): Promise<ChosenRecord[]> {
    const lookup = field.getLookupModel(true);
    await new Promise<void>((answered) => lookup.invoke({ callType: "BOTH" }, { handler: () => answered() }));
    return lookup.getResultData();
  }

  #number({ scale }: DPXPageField): number {
    return Math.floor(this.chance.next() * 100 * 10 ** scale) / 10 ** scale;
  }

  #moment(): string {
    const time = Date.UTC(2026, 0, 1) + this.chance.next() * 400 * 86_400_000;
    return new Date(time).toISOString().slice(0, 19).replace("T", " ");
  }
}

/** The org rejects an order without a customer, even if the page doesn't require one. */
export function isRequired({ required, fieldName }: DPXPageField): boolean {
  return required || fieldName === "ZAVAZ__Company__c";
}
