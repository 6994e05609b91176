import SignaturePad from "signature_pad";

const STYLE = `
  dialog[data-container] { font: 1.1rem/1.5 system-ui, sans-serif; border: 0; border-radius: 0.6rem; padding: 1.2rem;
    color: #1d2733; background: #fff; box-shadow: 0 1rem 3rem #0006; max-width: min(36rem, 90vw); }
  dialog[data-container]::backdrop { background: #0006; }
  dialog[data-container] label { display: grid; gap: 0.4rem; }
  dialog[data-container] input { font: inherit; padding: 0.5rem; }
  dialog[data-container] canvas { border: 1px solid #9aa5b1; touch-action: none; max-width: 100%; }
  dialog[data-container] menu { display: flex; justify-content: end; gap: 0.6rem; margin: 1rem 0 0; padding: 0; }
  dialog[data-container] button { font: inherit; min-height: 2.75rem; padding: 0 1.2rem; }
`;

/** Lets the technician type the code that a camera would read. */
export async function askForCode(): Promise<string | null> {
  const input = Object.assign(document.createElement("input"), { required: true, autocomplete: "off" });
  const label = document.createElement("label");
  label.append("Type the code that stands below the bars", input);
  return (await confirmed(label)) ? input.value.trim() : null;
}

/** Lets somebody sign with pen, finger or mouse. Answers with a base64 PNG. */
export async function askForSignature(): Promise<string | null> {
  const canvas = Object.assign(document.createElement("canvas"), { width: 500, height: 200 });
  canvas.setAttribute("aria-label", "Field for the signature");
  const pad = new SignaturePad(canvas);
  const isSigned = await confirmed(canvas);
  return isSigned && !pad.isEmpty() ? canvas.toDataURL("image/png").split(",")[1]! : null;
}

/** Waits for a click, without which the browser opens no file chooser. */
export async function askToChooseFile(): Promise<boolean> {
  const text = document.createElement("p");
  text.textContent = "Choose a file of this device.";
  return confirmed(text);
}

/** Covers the page with a text that nothing takes away, as soon as there is a page. */
export async function showNotice(text: string): Promise<void> {
  if (!document.body)
    await new Promise((begin) => document.addEventListener("DOMContentLoaded", begin, { once: true }));
  const dialog = openDialog();
  dialog.textContent = text;
  dialog.addEventListener("cancel", (event) => event.preventDefault());
}

async function confirmed(content: HTMLElement): Promise<boolean> {
  const dialog = openDialog();
  const form = Object.assign(document.createElement("form"), { method: "dialog" });
  const menu = document.createElement("menu");
  const cancel = Object.assign(document.createElement("button"), {
    value: "",
    formNoValidate: true,
    textContent: "Cancel",
  });
  const ok = Object.assign(document.createElement("button"), { value: "ok", textContent: "OK" });
  menu.append(cancel, ok);
  form.append(content, menu);
  dialog.append(form);
  content.querySelector("input")?.focus();
  await new Promise((resolve) => dialog.addEventListener("close", resolve, { once: true }));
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
