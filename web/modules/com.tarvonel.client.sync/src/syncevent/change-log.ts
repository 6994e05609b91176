import { StepRecordNames } from "./record-names.ts";

/** What the technician has changed, in the form in which the server takes it. */
export class StepChangeLog extends StepRecordNames {}
