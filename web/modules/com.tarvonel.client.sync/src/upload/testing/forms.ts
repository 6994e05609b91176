/** The kinds of records into which people type. Each kind has its own way of merging the texts of several people. */
import type { Texts } from "../../testing/last-typed.ts";
import { ORDER } from "./working-device.ts";

/** Text fields of work orders into which people type. */
export const FIELDS = ["ZAVAZ__City__c", "ZAVAZ__Visit_Note__c"] as const;

export type Row = Record<string, string | null | undefined>;

export interface Form {
  object: string;
  /** The columns that hold the texts. */
  columns: readonly string[];
  /** The names of the texts. */
  fields: readonly string[];
  textsIn(row: Row): Texts;
  /** What a save writes when one of the texts changes. */
  withText(row: Row, field: string, text: string): Record<string, string>;
}

/** A single record, which all devices have open at the same time. */
export interface SharedForm extends Form {
  Id: string;
}

export const ORDERS: Form = {
  object: ORDER,
  columns: FIELDS,
  fields: FIELDS,
  textsIn: (row) => Object.fromEntries(FIELDS.flatMap((field) => (field in row ? [[field, row[field] ?? ""]] : []))),
  withText: (_, field, text) => ({ [field]: text }),
};

const QUESTIONS = ["Q5", "Q6", "Q7"];
const ANSWERS = "ZAVAZ__ChecklistJSON__c";

const CHECKLIST: SharedForm = {
  object: "ZAVAZ__Checklist__c",
  Id: "a5C000000000001EAA",
  columns: [ANSWERS],
  fields: QUESTIONS,
  textsIn: (row) => JSON.parse(row[ANSWERS] || "{}"),
  withText: (row, field, text) => ({
    [ANSWERS]: JSON.stringify({ ...JSON.parse(row[ANSWERS] || "{}"), [field]: text }),
  }),
};

const READINGS = "ZAVAZ__SM_Attr_Payload__c";

interface Reading {
  label: string;
  defaultValue: string;
}

const MEASURED: SharedForm = {
  object: "ZAVAZ__SM_IB_Attributes_Template_Instance__c",
  Id: "a6I000000000001EAA",
  columns: [READINGS],
  fields: ["Pressure", "Remark"],
  textsIn: (row) => Object.fromEntries(readingsIn(row).all.map(({ label, defaultValue }) => [label, defaultValue])),
  withText(row, field, text) {
    const { payload, all } = readingsIn(row);
    all.find(({ label }) => label === field)!.defaultValue = text;
    return { [READINGS]: JSON.stringify(payload) };
  },
};

function readingsIn(row: Row): { payload: object; all: Reading[] } {
  const payload = JSON.parse(row[READINGS] || '{"fields":[]}');
  return {
    payload,
    all: payload.fields.flatMap((section: { technicalAttributes: Reading[] }) => section.technicalAttributes),
  };
}

export const SHARED = [CHECKLIST, MEASURED];
