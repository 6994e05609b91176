import type { Field } from "#toolkit/toolkit";

/** Shows that a field keeps its page from being saved, and tells screen readers. */
export function markAsWrong(field: Pick<Field, "toggleCls" | "focusElement">, isWrong: boolean): void {
  field.toggleCls("x-invalid", isWrong);
  field.focusElement.ariaInvalid = isWrong ? "true" : null;
}
