import { DatetimeUtil } from "#lib/datetimeutils";
import type { Field } from "#toolkit/toolkit";

/** Whoever gives an event another start moves all of it. Only an end that they have chosen themselves stays. */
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
