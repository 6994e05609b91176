import { KLOR, type Outcome } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { Row } from "../tables.ts";
import { readOrRetry } from "../utils/query.ts";
import { Expressions, type OfflineRecord } from "../utils.ts";
import { disableInstalledBaseSteps, explorerWizard } from "./installed-base.ts";
import { orNone } from "./or-none.ts";
import type { StepType } from "./wizard-reply.ts";

export interface Wizard extends Pick<Row<"SFWizard">, "wizard_id" | "wizard_name"> {
  /** In the order in which they are offered. */
  steps: WizardStep[];
}

export interface WizardStep
  extends Pick<Row<"SFWizardComponent">, "action_name" | "action_description" | "process_id"> {
  local_id: number | string;
  action_type: StepType;
  customActionType?: string;
  /** False if the record doesn't qualify for the step. The menu shows it all the same. */
  expressionPassed: boolean;
}

/** The wizards that the record qualifies for, with all their steps. */
export async function findWizards(record: OfflineRecord): Promise<Wizard[]> {
  const rows = await orNone(readWizards(record.attributes.type ?? ""));
  const verdicts = await judge(record, rows);
  const qualified = rows.filter((_, index) => verdicts[index]);
  if (qualified.length === 0) return [];

  const rowsOfSteps = await orNone(readSteps(qualified.map(({ wizard_id }) => wizard_id)));
  const enabled = await judge(record, rowsOfSteps);
  const steps = rowsOfSteps.map((step, index) => ({ ...step, expressionPassed: enabled[index]! }));
  if (!KLOR.getClient().getApplicationParameter("InstallBase")) return withSteps(qualified, steps);
  const explorer = await explorerWizard(record);
  return [...explorer, ...withSteps(qualified, await disableInstalledBaseSteps(steps))];
}

function withSteps(wizards: Row<"SFWizard">[], steps: (WizardStep & { wizard_id: string })[]): Wizard[] {
  return wizards.map((wizard) => ({
    ...wizard,
    steps: steps.filter(({ wizard_id }) => wizard_id === wizard.wizard_id),
  }));
}

/** Wizards without a place in the configured order come last. */
function readWizards(objectName: string): Outcome<Row<"SFWizard">[]> {
  return readOrRetry<Row<"SFWizard">>({
    query: sql`SELECT * FROM SFWizard WHERE object_name = ${objectName}
      ORDER BY sequence IS '', CAST(sequence AS INTEGER)`,
  });
}

function readSteps(wizardIds: string[]): Outcome<Row<"SFWizardComponent">[]> {
  return readOrRetry<Row<"SFWizardComponent">>({
    query: sql`SELECT * FROM SFWizardComponent
      WHERE wizard_id IN (${wizardIds}) AND action_type IN ('DPX', 'OUTPUT_DOCUMENT', 'CHECKLIST', 'OTHERS')
      ORDER BY CAST(sequence AS REAL)`,
  });
}

/** Returns for each row whether the record qualifies. If an expression can't be evaluated, the technician may go on. */
function judge(record: OfflineRecord, rows: readonly { expression_id: string }[]): Promise<boolean[]> {
  return Promise.all(
    rows.map(async ({ expression_id: expressionId }) => {
      if (!expressionId) return true;
      const [verdict] = await orNone(Expressions.evaluate({ expressionId, data: record }));
      return verdict !== false;
    }),
  );
}
