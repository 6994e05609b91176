import { translatePage } from "#toolkit/core/texts";
import type { Field, Validity } from "#toolkit/toolkit";

/** Shows that a field keeps its page from being saved, and tells screen readers. */
export function markAsWrong(field: Pick<Field, "toggleCls" | "focusElement">, isWrong: boolean): void {
  field.toggleCls("x-invalid", isWrong);
  field.focusElement.ariaInvalid = isWrong ? "true" : null;
}

/** Says that a field is empty, or what it takes instead of its value. */
export function complaintAbout(fieldName: string, { isInvalid, demand }: Validity): string {
  const text = isInvalid
    ? translatePage("TAG0085", "The field {{fieldName}} is invalid")
    : translatePage("TAG0086", "The field {{fieldName}} is required");
  return text.replace("{{fieldName}}", () => fieldName) + (demand ? `: ${demand}` : "");
}
