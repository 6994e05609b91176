/** The checklists of a record. */
import "./checklisthomeview/checklist-home-view.ts";
