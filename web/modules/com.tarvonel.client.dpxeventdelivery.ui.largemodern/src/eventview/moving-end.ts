import { DatetimeUtil } from "#lib/datetimeutils";
import type { Field } from "#toolkit/toolkit";

/** Moves an event's end along with its start, unless the technician has chosen the end. */
export function moveEndWith(start: Field, end: Field): void {
  let begin = timeIn(start);
  let proposal = timeIn(end);
  start.on("change", () => {
    const before = begin;
    begin = timeIn(start) || before;
    if (!before || !proposal || timeIn(end) !== proposal) return;
    const minutes = DatetimeUtil.getDurationBetween(before, begin).asMinutes();
    end.setValue(DatetimeUtil.manipulateDatetime(proposal, "minutes", minutes));
    proposal = timeIn(end);
  });
}

function timeIn(field: Field): string {
  return String(field.getValue() ?? "");
}
