import { KLOR } from "#lib/utils";
import type { Component } from "../core/component.ts";
import { Container } from "../core/container.ts";
import { Field } from "./field.ts";

/**
 * The element that gets the focus when a form opens: its first field that can be edited, or the form itself if there is none.
 * On a tablet it is always the form, since a field would bring up a keyboard that covers half of it.
 */
export function beginningOf(form: Component, wanted = form): HTMLElement {
  const field = KLOR.getClient().isLaptop() ? (firstEditable(wanted) ?? firstEditable(form)) : undefined;
  return field?.focusElement ?? form.element;
}

function firstEditable(item: Component): Field | undefined {
  if (item.element.hidden) return undefined;
  if (item instanceof Field) return item.getReadOnly() || item.getDisabled() ? undefined : item;
  if (!(item instanceof Container)) return undefined;
  for (const each of item.getInnerItems()) {
    const field = firstEditable(each);
    if (field) return field;
  }
  return undefined;
}
