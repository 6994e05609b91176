import SignaturePad from "signature_pad";
import { say } from "#container/page/say";

/** Uses the colours of the page that is open. */
const STYLE = `
  dialog[data-container] { box-sizing: border-box; max-width: min(560px, 100vw - 32px); padding: 24px; border: 0; outline: 0;
    border-radius: 12px; background: var(--surface); box-shadow: var(--shadow); color: var(--text); font: var(--type-text); }
  dialog[data-container]::backdrop { background: var(--shade); }
  dialog[data-container="instead"]::backdrop { background: var(--page, Canvas); }
  dialog[data-container] label { display: grid; gap: 8px; }
  dialog[data-container] input { min-height: 48px; padding: 0 12px; border: 1px solid var(--line-strong);
    border-radius: var(--corner); font: var(--type-value); }
  dialog[data-container] canvas { max-width: 100%; border: 1px solid var(--line-strong); border-radius: var(--corner);
    touch-action: none; }
  dialog[data-container] menu { display: flex; justify-content: end; gap: 12px; margin: 24px 0 0; padding: 0; }
  dialog[data-container] button { min-width: 72px; min-height: 48px; padding: 0 16px; border: 1px solid var(--line-strong);
    border-radius: var(--corner); background: var(--surface); color: var(--accent); font: 600 16px / 20px var(--font); }
  dialog[data-container] button:is([value="ok"], :only-child) { border-color: var(--here-line); background: var(--here); color: var(--on-here); }
  dialog[data-container] :focus-visible { outline: 3px solid var(--focus); outline-offset: 2px; }
`;

/** Lets the technician type the code that a camera would read. */
export async function askForCode(): Promise<string | null> {
  const input = Object.assign(document.createElement("input"), { required: true, autocomplete: "off" });
  const label = document.createElement("label");
  label.append(say("Type the code that stands below the bars"), input);
  return (await confirmed(label)) ? input.value.trim() : null;
}

/** Lets somebody sign with pen, finger or mouse. Returns a base64 PNG. */
export async function askForSignature(): Promise<string | null> {
  const canvas = Object.assign(document.createElement("canvas"), { width: 500, height: 200 });
  canvas.setAttribute("aria-label", say("Field for the signature"));
  const pad = new SignaturePad(canvas);
  const isSigned = await confirmed(canvas);
  return isSigned && !pad.isEmpty() ? canvas.toDataURL("image/png").split(",")[1]! : null;
}

/** Waits for a click, without which the browser opens no file chooser. */
export async function askToChooseFile(): Promise<boolean> {
  const text = document.createElement("p");
  text.textContent = say("Choose a file of this device.");
  return confirmed(text);
}

/** Takes the last notice away. Two of them would fight for the top. */
let endNotice: (() => void) | undefined;

/**
 * Covers the page with a permanent notice, as soon as the page has a body. The button offers a way forward. Then nothing can be
 * seen of the page: somebody else may have signed in since.
 */
export async function showNotice(text: string, button?: { label: string; onclick: () => void }): Promise<void> {
  if (!document.body)
    await new Promise((begin) => document.addEventListener("DOMContentLoaded", begin, { once: true }));
  endNotice?.();
  const dialog = openDialog();
  dialog.append(text);
  if (button) {
    dialog.dataset["container"] = "instead";
    const menu = document.createElement("menu");
    menu.append(
      Object.assign(document.createElement("button"), { textContent: button.label, onclick: button.onclick }),
    );
    dialog.append(menu);
  }
  dialog.addEventListener("close", () => dialog.showModal()); // the escape key can close any dialog
  // the page below doesn't know that it has ended, and may open dialogs over the notice: then the notice moves to the top again
  const isCovered = ({ target }: MutationRecord) => target !== dialog && (target as HTMLDialogElement).open;
  const observer = new MutationObserver((changes) => {
    if (changes.some(isCovered)) dialog.close();
  });
  observer.observe(document, { subtree: true, attributeFilter: ["open"] });
  endNotice = () => {
    observer.disconnect();
    dialog.remove();
  };
}

async function confirmed(content: HTMLElement): Promise<boolean> {
  const dialog = openDialog();
  const form = Object.assign(document.createElement("form"), { method: "dialog" });
  const menu = document.createElement("menu");
  // the enter key, which hand scanners also send, presses the first button that submits
  const cancel = Object.assign(document.createElement("button"), {
    type: "button",
    textContent: say("Cancel"),
    onclick: () => dialog.close(),
  });
  const ok = Object.assign(document.createElement("button"), { value: "ok", textContent: "OK" });
  menu.append(cancel, ok);
  form.append(content, menu);
  dialog.append(form);
  content.querySelector("input")?.focus();
  const isOpen = new AbortController();
  const leave = (event: Event) => {
    event.stopImmediatePropagation(); // the page below must not react
    dialog.close();
  };
  document.addEventListener("backbutton", leave, { capture: true, signal: isOpen.signal });
  await new Promise((resolve) => dialog.addEventListener("close", resolve, { once: true }));
  isOpen.abort();
  dialog.remove();
  return dialog.returnValue === "ok";
}

function openDialog(): HTMLDialogElement {
  const dialog = document.createElement("dialog");
  dialog.dataset["container"] = "";
  const style = document.createElement("style");
  style.textContent = STYLE;
  document.body.append(dialog);
  dialog.append(style);
  dialog.showModal();
  return dialog;
}
