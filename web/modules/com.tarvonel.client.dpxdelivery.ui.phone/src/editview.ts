/** Editing records on phones. */
import "./editview/attachment-section.ts";
import "./editview/detail-section.ts";
import "./editview/edit-details-view.ts";
import "./editview/edit-view.ts";
import "./editview/issue-indicator.ts";
import "./editview/text-view.ts";
