/** The checklists of a record that are finished. */
import "./completedchecklistview/completed-checklist-view.ts";
