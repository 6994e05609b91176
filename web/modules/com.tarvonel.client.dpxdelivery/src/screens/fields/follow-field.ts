import type { Event } from "#lib/api";
import type { DPXPageField, FieldChange } from "../../engine.ts";
import type { FieldEditor } from "./field-taps.ts";

/** Listens to an editor's field as long as the editor exists. */
export function followField(
  editor: Pick<FieldEditor, "__lifetime">,
  field: DPXPageField,
  event: "PARENT_CHANGED" | "AFTER_CHANGED",
  hear: (event: Event<FieldChange>) => void,
): void {
  field.bind(event, hear, editor);
  editor.__lifetime.addEventListener("abort", () => field.unbind(event, hear, editor));
}
