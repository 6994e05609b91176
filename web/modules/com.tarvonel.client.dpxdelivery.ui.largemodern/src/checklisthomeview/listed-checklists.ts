import { DatetimeUtil } from "#lib/datetimeutils";
import { unwrap } from "#modules/com.tarvonel.client.data/src/impl";
import type { DeliveryEngineImpl, ShownChecklist } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";

/** A checklist of a record, or a process with which one can be started. */
export interface ListedChecklist extends ShownChecklist {
  recordId: string;
  sfProcessId: string;
  description?: string;
  /** The record with the answers, if there is one. */
  targetId?: string;
}

/** A row for one kind of checklist. If several of a kind are open, each has a row of its own. */
export interface ChecklistKind {
  /** The checklist to continue or start, or otherwise the one completed last. */
  latest: ListedChecklist;
  /** The latest first. */
  completed: ListedChecklist[];
}

/** The checklists as the engine has read them. */
export function readChecklists(engine: DeliveryEngineImpl): ListedChecklist[] {
  const list = engine.getTargetData()?.getReferenceValueFromPath("LIST_SECTION_FIELD_ID");
  return (unwrap(list) as ListedChecklist[] | undefined) ?? [];
}

export function completedAmong(checklists: ListedChecklist[]): ListedChecklist[] {
  const timeOf = ({ completionDate }: ListedChecklist) => DatetimeUtil.parseGMTDate(completionDate).getTime() || 0;
  return checklists.filter(({ status }) => status === "Completed").sort((a, b) => timeOf(b) - timeOf(a));
}

export function kindsAmong(checklists: ListedChecklist[]): ChecklistKind[] {
  const processes = [...new Set(checklists.map(({ sfProcessId }) => sfProcessId))];
  return processes.flatMap((process) => {
    const ofProcess = checklists.filter(({ sfProcessId }) => sfProcessId === process);
    const completed = completedAmong(ofProcess);
    // two technicians may have started one each, and the answers in both must stay accessible
    const open = ofProcess.filter(({ status }) => status !== "Completed");
    return (open.length > 0 ? open : completed.slice(0, 1)).map((latest) => ({ latest, completed }));
  });
}

/** The completion date in the technician's own format. */
export function completionText({ completionDate }: ListedChecklist): string {
  return completionDate ? DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(completionDate)) : "";
}
