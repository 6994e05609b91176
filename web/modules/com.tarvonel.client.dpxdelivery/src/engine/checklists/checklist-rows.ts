import { translatePage } from "#toolkit/core/texts";

/** A checklist of a record, or a process with which a new one can be started. */
export interface ChecklistRow {
  /** "Qualified" for a process. A checklist written by another program may have no status. */
  status?: string | null;
  processId: string;
  processName?: string | null;
  completionDate?: string | null;
  [detail: string]: unknown;
}

/** A row as the list shows it. */
export interface ShownChecklist extends ChecklistRow {
  status: string;
  statusLabel: string;
  actionLabel: string;
  /** Whether a new checklist of the same process can be started. */
  allowNew: boolean;
}

const ORDER = ["In Process", "Qualified"];

/** Lists a process only until it has a checklist. After that, the technician starts a new one from the completed checklists. */
export function checklistsToShow(rows: ChecklistRow[]): ShownChecklist[] {
  const known = rows.map((row) => ({ ...row, status: statusOf(row) }));
  const statesOf = (process: string) => known.filter(({ processId }) => processId === process).map((row) => row.status);
  return known
    .filter((row) => row.status !== "Qualified" || statesOf(row.processId).every((status) => status === "Qualified"))
    .map((row) => {
      const states = statesOf(row.processId);
      const allowNew = states.includes("Qualified") && !states.includes("In Process");
      const actionLabel = allowNew && row.status === "Completed" ? translatePage("TAG0096", "Start New") : "";
      return { ...row, statusLabel: labelOf(row.status), actionLabel, allowNew };
    })
    .sort(
      (a, b) =>
        compare(a.processName, b.processName) ||
        placeOf(a.status) - placeOf(b.status) ||
        compare(a.completionDate, b.completionDate),
    );
}

/** A missing status, or the label "In Progress" in its place, means "In Process". */
function statusOf({ status }: ChecklistRow): string {
  return !status || status === "In Progress" ? "In Process" : status;
}

function labelOf(status: string): string {
  if (status === "Qualified") return translatePage("TAG0065", "Not Started");
  if (status === "In Process") return translatePage("TAG0050", "In Progress");
  return status === "Completed" ? translatePage("TAG0036", "Completed") : status;
}

function placeOf(status: string): number {
  return ORDER.includes(status) ? ORDER.indexOf(status) : ORDER.length;
}

function compare(first?: string | null, second?: string | null): number {
  const [one, other] = [first ?? "", second ?? ""].map((text) => text.toLowerCase()) as [string, string];
  return one < other ? -1 : Number(one > other);
}
