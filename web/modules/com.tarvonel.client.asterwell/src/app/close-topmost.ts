/** Closes the menu or dialog that lies above all others, as its Escape key does. False when there is none. */
export function closeTopmost(): boolean {
  const dialog = [...document.querySelectorAll("dialog:modal")].at(-1);
  // a menu outside of the dialog was open before it, and can't be used until it has gone
  if ((dialog ?? document).querySelector(".x-floating:popover-open")) {
    document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));
    return true;
  }
  dialog?.dispatchEvent(new Event("cancel", { cancelable: true }));
  return dialog !== undefined;
}
