/** Closes the topmost menu or dialog, as the Escape key does. Returns false if there is none. */
export function closeTopmost(): boolean {
  const dialog = [...document.querySelectorAll("dialog:modal")].at(-1);
  // a menu outside of the dialog was opened before it, and can't be used until the dialog is closed
  if ((dialog ?? document).querySelector(".x-floating:popover-open")) {
    document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));
    return true;
  }
  dialog?.dispatchEvent(new Event("cancel", { cancelable: true }));
  return dialog !== undefined;
}
