import { MetaData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { translatePage } from "#toolkit/core/texts";
import type { ChosenRecord, DPXPageReferenceField, Pair } from "../../engine.ts";

const REFERENCE = "__key";

/** A chosen record in the form that mappings take. `Id__key` is the value for a field that refers to it. */
export type LookupChoice = ChosenRecord & { Id__key: Pair };

/** Completes a record that was chosen for the field: each reference has its id and its name then. */
export function chosenRecordOf(found: ChosenRecord, field: DPXPageReferenceField): LookupChoice {
  const record = structuredClone(found);
  for (const [name, id] of Object.entries(record)) {
    if (!name.endsWith(REFERENCE) || (typeof id === "object" && id)) continue;
    record[name] = { key: id, value: record[name.slice(0, -REFERENCE.length)] };
  }
  return { ...record, Id__key: referenceTo(record, field) };
}

/** The value for a field that refers to the record. It may show another column than the name, and that column can be empty. */
export function referenceTo(record: ChosenRecord, field: DPXPageReferenceField): Pair {
  const id = String(record["Id"] ?? "");
  const columns = [
    field.getLookupModel().getDefaultColumnName(),
    field.nameFieldName,
    MetaData.getNameField(field.objectName),
  ];
  const name = columns.map((column) => record[column]).find(Boolean);
  return { key: id, value: name || translatePage("TAG031", "(no name)") };
}
