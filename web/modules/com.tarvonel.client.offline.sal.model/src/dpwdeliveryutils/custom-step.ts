/** The org's own steps, which open an address in the browser or call a web service of the org. */

import { escapeMarkup } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { translateWords } from "#toolkit/core/texts";
import type { Row } from "../tables.ts";
import { logger } from "../utils/query.ts";
import { execQuery } from "../utils.ts";
import { callWebService } from "./call-web-service.ts";
import { openAddress } from "./open-address.ts";
import { orNone } from "./or-none.ts";
import { failure, processNotFound, type StepFailure } from "./step-failure.ts";
import { type StepValue, valuesFor } from "./step-values.ts";
import { sfProcessIdOf, type TappedStep } from "./tapped-step.ts";

export type CustomStep = Row<"SFWizardComponent">;

/** The values are read only when they are sent, since a sync may have given the record another id by then. */
type Runner = (custom: CustomStep, step: TappedStep, values: () => StepValue[]) => Promise<unknown>;

const UNKNOWN_TYPE = "Unkown process type {{processType}}. Please contact your administrator.";

const RUNNERS = new Map<string, Runner>([
  ["url", openAddress],
  ["web-service", callWebService],
]);

/** Whatever goes wrong, it fails with a `StepFailure`, which can be shown. */
export async function runCustomStep(step: TappedStep, dataAccessKey: () => string): Promise<unknown> {
  try {
    return await run(step, dataAccessKey);
  } catch (reason) {
    if ((reason as Partial<StepFailure>).text) throw reason;
    logger().error(reason);
    throw failure(translateWords("Unknown Exception during WS call."), "INFO");
  }
}

async function run(step: TappedStep, dataAccessKey: () => string): Promise<unknown> {
  const sfProcessId = sfProcessIdOf(step);
  const query = sql`SELECT * FROM SFWizardComponent WHERE process_id = ${sfProcessId}`;
  const [custom] = await orNone(execQuery<CustomStep>({ query }));
  if (!custom) throw processNotFound();
  const type: string = custom.customActionType ?? "";
  const runner = RUNNERS.get(type.toLowerCase());
  if (!runner) throw failure(translateWords(UNKNOWN_TYPE, { processType: escapeMarkup(type) }));

  const parameters = await readParameters(sfProcessId);
  return runner(custom, step, () => valuesFor(parameters, step, dataAccessKey()));
}

async function readParameters(sfProcessId: string): Promise<Row<"CustomActionParams">[]> {
  const query = sql`SELECT * FROM CustomActionParams WHERE DispatchProcessId = ${sfProcessId}`;
  try {
    return await execQuery<Row<"CustomActionParams">>({ query });
  } catch {
    throw failure(translateWords("Unable to determine parameters."));
  }
}
