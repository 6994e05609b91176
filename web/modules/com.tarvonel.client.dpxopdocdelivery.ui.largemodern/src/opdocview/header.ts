/*
 * Replaces the element around the engine's button with a bar of Cancel, title and Done, and later
 * switches Done on and off. The bar takes over the id of what it replaces, so another call finds
 * the bar itself and puts a new one there instead of a second one beside it. The title must go in
 * as text, since it comes from outside.
 */
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";

interface Header {
  title?: string;
  cancel(): void;
  finish(): void;
}

/** Puts the screen's own bar in the place of the engine's button. False for a draft: its button stays. */
export function showHeader(root: Element, { title, cancel, finish }: Header): boolean {
  const place = root.querySelector("#finalize_div");
  if (!place) return false;
  const bar = Object.assign(document.createElement("div"), { id: place.id, className: "opdoc-header-finalize-div" });
  const label = Object.assign(document.createElement("label"), { className: "opdoc-title" });
  label.textContent = title || "Service Report";
  const done = translate("IPAD006_TAG154", "Done") || "Done";
  bar.append(
    button("klor_finalize_cancel", "opdoc-cancel-button", translate("TODO", "Cancel"), cancel),
    label,
    button("klor_finalize", "opdoc-finalize-button-active", done, finish),
  );
  place.replaceWith(bar);
  return true;
}

function button(id: string, className: string, value: string, tap: () => void): HTMLInputElement {
  const element = Object.assign(document.createElement("input"), { type: "button", id, className, value });
  element.addEventListener("click", tap);
  return element;
}

/** Done works once nobody has to sign any more. */
export function allowFinish(root: Element, id: string, isAllowed: boolean): void {
  const done = root.querySelector<HTMLInputElement>(`[id="${id}"]`);
  if (!done) return;
  // This is what stops the clicks, as a disabled input fires none. The two classes only change the
  // look.
  done.disabled = !isAllowed;
  done.classList.toggle("opdoc-finalize-button-inactive", !isAllowed);
  done.classList.toggle("opdoc-finalize-button-active", isAllowed);
}
