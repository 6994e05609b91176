/** Steps that open a page of their own: transactions and checklists. */
import { getConsole } from "../utils/colleagues.ts";
import { findProcessId } from "../utils/meta-data/processes.ts";
import { processNotFound, tell } from "./step-failure.ts";
import { sfProcessIdOf, type TappedStep } from "./tapped-step.ts";

export async function openTransaction(step: TappedStep): Promise<void> {
  const processId = await findProcessId(sfProcessIdOf(step));
  if (!processId) return tell(processNotFound());
  const { recordId, record } = step.getRoot();
  getConsole()!.launchConsoleApp("dpxdelivery", {
    KLOR_processId: processId,
    KLOR_recordId: recordId,
    KLOR_record: record,
  });
}

/** Shows the record's checklists for the technician to choose from. */
export async function openChecklists(step: TappedStep): Promise<void> {
  const { recordId } = step.getRoot();
  getConsole()!.launchConsoleApp("dpxdelivery", { KLOR_recordId: recordId, KLOR_action: "CHECKLIST" });
}
