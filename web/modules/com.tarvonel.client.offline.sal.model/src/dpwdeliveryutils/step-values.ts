/** The values that a custom step passes on: fields of the record, fixed texts, and a few words that stand for a value. */
import { packageName } from "#lib/utils";
import type { Row } from "../tables.ts";
import { getUserInfo } from "../utils/colleagues.ts";
import { storedPart } from "../utils/data/writing/column-values.ts";
import { currentIdOf } from "../utils/sync-data/open-records.ts";
import type { TappedStep } from "./tapped-step.ts";

export interface StepValue {
  name: string;
  value: string;
}

type Parameter = Row<"CustomActionParams">;

export function valuesFor(parameters: readonly Parameter[], step: TappedStep, dataAccessKey: string): StepValue[] {
  const { record } = step.getRoot();
  const field = (name: string) => {
    const spelled = record?.getConfiguredField(name)?.name ?? name;
    return currentIdOf(String(storedPart(record?.[spelled]) ?? ""));
  };
  const words: Record<string, () => string> = {
    "KLOR.GEARLENSWORKORDERID": () => (record?.attributes.type === packageName("Service_Order__c") ? field("Id") : ""),
    "KLOR.USERNAME": () => getUserInfo().UserLogin ?? "",
    "KLOR.DATAACCESSAPIKEY": () => dataAccessKey,
  };
  return parameters
    .filter(({ ParameterName }) => ParameterName)
    .map(({ ParameterName: name, ParameterType, ParameterValue }) => {
      const text = ParameterValue ?? "";
      if (ParameterType === "Field Name") return { name, value: field(text) };
      return { name, value: words[text.toUpperCase()]?.() ?? text };
    });
}
