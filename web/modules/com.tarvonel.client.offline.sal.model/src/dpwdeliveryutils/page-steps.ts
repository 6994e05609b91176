/** Steps that go on in a page of their own: transactions and checklists. */
import { withFallback } from "#lib/utils";
import { getConsole } from "../utils/colleagues.ts";
import { logger } from "../utils/query.ts";
import { execQuery } from "../utils.ts";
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

/** The checklists of the record, from which the technician chooses. */
export async function openChecklists(step: TappedStep): Promise<void> {
  const { recordId } = step.getRoot();
  getConsole()!.launchConsoleApp("dpxdelivery", { KLOR_recordId: recordId, KLOR_action: "CHECKLIST" });
}

/** Wizard steps name a process by the server's id (`sfProcessId`), pages by its unique id (`processId`). */
export async function findProcessId(sfProcessId: string): Promise<string | undefined> {
  const reading = execQuery<{ process_unique_id: string }>({
    query: "SELECT process_unique_id FROM SFProcess WHERE process_id = ?",
    queryBinds: [sfProcessId],
  });
  const [process] = await withFallback(reading, (reason) => {
    logger().error(`__getRealProcessId Failed ${reason}`);
    return [];
  });
  return process?.process_unique_id;
}
