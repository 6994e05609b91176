import { processId, processRows } from "#org/configuration/processes";
import type { Rows } from "#org/configuration/row";
import { readData } from "#org/data-files";

/** A group of steps in the menu of a record. */
interface Wizard {
  name: string;
  object: string;
  only?: string;
  steps: Step[];
}

interface Step {
  name: string;
  only?: string;
  opens?: string;
  checklists?: true;
  /** Only for steps with `url` or `calls`: the step's id, and the values that it passes on. */
  id?: string;
  with?: Record<string, string>;
  url?: string;
  /** "Class.method" */
  calls?: string;
  thenSyncs?: true;
}

const wizards = Object.entries(readData<Record<string, Wizard>>("configuration/wizards"));

export function wizardRows(): Rows<"SFWizard"> {
  const places = new Map<string, number>();
  return wizards.map(([wizard_id, { name, object, only }]) => {
    const place = (places.get(object) ?? 0) + 1;
    places.set(object, place);
    return {
      wizard_id,
      wizard_name: name,
      object_name: object,
      sequence: String(place),
      expression_id: only,
      is_active: "true",
    };
  });
}

export function stepRows(): Rows<"SFWizardComponent"> {
  return wizards.flatMap(([wizard_id, { steps }]) =>
    steps.map((step, at) => ({
      wizard_id,
      action_name: step.name,
      sequence: `${at + 1}.00`,
      expression_id: step.only,
      ...destinationOf(step),
    })),
  );
}

function destinationOf({ opens, checklists, id, url, calls, thenSyncs }: Step): Rows<"SFWizardComponent">[number] {
  if (checklists) return { action_type: "CHECKLIST" };
  if (opens) {
    const isDocument = processRows().find((row) => row.process_unique_id === opens)!.process_type === "OUTPUT DOCUMENT";
    return { action_type: isDocument ? "OUTPUT_DOCUMENT" : "DPX", process_id: processId(opens) };
  }
  const leaving = { action_type: "OTHERS", process_id: id } as const;
  if (url) return { ...leaving, customActionType: "url", customUrl: url };
  const [class_name, method_name] = calls!.split(".");
  const perform_sync = thenSyncs ? "true" : "false";
  return { ...leaving, customActionType: "web-service", class_name, method_name, perform_sync };
}

export function stepParameterRows(): Rows<"CustomActionParams"> {
  return wizards.flatMap(([, { steps }]) =>
    steps.flatMap(({ id, with: parameters = {} }) =>
      Object.entries(parameters).map(([ParameterName, words]) => {
        const [, kind, ParameterValue] = /^(field|value) (.*)$/.exec(words)!;
        const ParameterType = kind === "field" ? "Field Name" : "Value";
        return { DispatchProcessId: id, ParameterName, ParameterType, ParameterValue };
      }),
    ),
  );
}
