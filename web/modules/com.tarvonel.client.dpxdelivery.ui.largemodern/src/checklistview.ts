/** Answering a checklist. */
import "./checklistview/checklist-edit-view.ts";
