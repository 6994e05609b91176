/** The completed checklists of a record. */
import "./completedchecklistview/completed-checklist-view.ts";
