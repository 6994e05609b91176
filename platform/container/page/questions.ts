import { askForCode, askForSignature, askToChooseFile, showNotice } from "#container/page/dialogs";
import { say } from "#container/page/say";
import type { FromContainer, FromPage, Position, Questions } from "#container/page/wire";

/** How long a position may take. */
const LOCATION_PATIENCE = 60_000;

/** What only a window can do for the container, by the question's name. */
const answers: { [Q in keyof Questions]: (detail: Questions[Q]["detail"]) => Promise<Questions[Q]["answer"]> } = {
  // the container opens the page anew afterwards, also if the text was read in another window
  tell: (text) => new Promise((resolve) => void showNotice(say(text), { label: "OK", onclick: () => resolve(null) })),
  scan: askForCode,
  sign: askForSignature,
  chooseFile,
  locate,
  keepAwake,
  openWindow: async ({ page, name }) => window.open(page, name) !== null,
  focus: async () => {
    window.focus();
    return null;
  },
  mayInterrupt,
  reload: afterAnswer(() => location.reload()),
  close: afterAnswer(() => {
    window.close();
    document.body.textContent = say("The application is closed."); // a window that wasn't opened by a script can't be closed
    document.body.style.cssText = "display: grid; place-items: center; height: 100dvh; font: var(--type-title)";
  }),
};

/** Answers a question of the container. */
export async function answerQuestion(
  { id, question, detail }: Extract<FromContainer, { kind: "ask" }>,
  send: (header: FromPage, text: string) => void,
): Promise<void> {
  const answer = answers[question] as (detail: unknown) => Promise<unknown>;
  send({ kind: "told", id }, JSON.stringify(await answer(detail)));
}

async function chooseFile({ ticket, mimeType }: Questions["chooseFile"]["detail"]): Promise<string | null> {
  if (!navigator.userActivation.isActive && !(await askToChooseFile())) return null;
  const input = Object.assign(document.createElement("input"), { type: "file", accept: mimeType });
  const choice = new Promise<File | undefined>((resolve) => {
    input.addEventListener("change", () => resolve(input.files?.[0]));
    input.addEventListener("cancel", () => resolve(undefined));
  });
  input.click();
  const file = await choice;
  if (!file) return null;
  // a file that has changed since it was chosen, or whose drive is gone, can't be sent
  const response = await fetch(`/chosen/${ticket}`, {
    method: "POST",
    headers: {
      "X-Secret": localStorage.getItem("secret") ?? "",
      "X-Name": encodeURIComponent(file.name),
      "Content-Type": "application/octet-stream",
    },
    body: file,
  }).catch(() => undefined);
  return response?.ok ? response.text() : null;
}

function locate(): Promise<Position | "off" | "unknown"> {
  return new Promise((resolve) => {
    navigator.geolocation.getCurrentPosition(
      ({ coords: { latitude, longitude, accuracy } }) => resolve({ latitude, longitude, accuracy }),
      ({ code, PERMISSION_DENIED }) => resolve(code === PERMISSION_DENIED ? "off" : "unknown"),
      { enableHighAccuracy: true },
    );
    setTimeout(() => resolve("unknown"), LOCATION_PATIENCE); // the technician may never answer the browser's own question
  });
}

/** Listeners for "interrupt" can refuse it, or delay it until the last edit is saved. */
async function mayInterrupt(): Promise<boolean> {
  const saves: PromiseLike<unknown>[] = [];
  const waitUntil = (saved: PromiseLike<unknown>) => void saves.push(saved);
  const isAllowed = dispatchEvent(Object.assign(new Event("interrupt", { cancelable: true }), { waitUntil }));
  await Promise.allSettled(saves);
  return isAllowed;
}

let wakeLock: WakeLockSentinel | undefined;

async function keepAwake(isWanted: boolean): Promise<null> {
  await wakeLock?.release();
  wakeLock = isWanted ? await navigator.wakeLock.request("screen").catch(() => undefined) : undefined;
  return null;
}

/** Does something that ends the page, but only after the answer has been sent. */
function afterAnswer(end: () => void): () => Promise<null> {
  return async () => {
    setTimeout(end);
    return null;
  };
}
