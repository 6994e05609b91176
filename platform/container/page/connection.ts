import { showNotice } from "#container/page/dialogs";
import { say } from "#container/page/say";
import { type FromContainer, type FromPage, frame, unframe } from "#container/page/wire";

/** Marks a window in which the technician insists on working, whatever they were doing in another one. */
const INSISTS = "insists";

type Send = (header: FromPage, text?: string) => void;

/** Opens the page's connection to the container. Messages sent before it is open wait. */
export function connect(take: (header: FromContainer, text: string) => void): Send {
  const socket = new WebSocket("/container");
  const waiting: string[] = [];
  const { locale, timeZone } = new Intl.DateTimeFormat().resolvedOptions();

  socket.addEventListener("open", () => {
    const secret = localStorage.getItem("secret") ?? "";
    const insists = sessionStorage.getItem(INSISTS) !== null;
    sessionStorage.removeItem(INSISTS);
    socket.send(frame({ kind: "hello", secret, page: location.pathname, locale, timeZone, insists }));
    for (const message of waiting.splice(0)) socket.send(message);
  });
  let end: "replaced" | "refused" | undefined;
  socket.addEventListener("message", ({ data }) => {
    const [header, text] = unframe<FromContainer>(data);
    if (header.kind === "replaced" || header.kind === "refused") end = header.kind;
    take(header, text);
  });

  const notice = () => {
    if (!end) return showNotice(say("The application has stopped. Please start it again."));
    const isRefused = end === "refused";
    const text = isRefused
      ? "You are editing something in another window. If you work here, it is kept until you open it again."
      : "The application goes on in another window.";
    const onclick = () => {
      if (isRefused) sessionStorage.setItem(INSISTS, "");
      location.reload();
    };
    return showNotice(say(text), { label: say("Work here"), onclick });
  };
  // a browser that puts a hidden page to sleep cuts its connection, and the page learns of it when it wakes
  let hasSlept = false;
  document.addEventListener("freeze", () => (hasSlept = true));
  const onClose = async () => {
    if (end || !hasSlept) return notice();
    await untilSeen(); // reloading takes the application away from other windows, so wait until this one is looked at
    return (await isContainerThere()) ? location.reload() : notice();
  };
  socket.addEventListener("close", onClose);
  // without the connection nothing can be saved here: the browser needn't warn of unsaved work
  window.addEventListener("beforeunload", (event) => {
    if (socket.readyState === WebSocket.CLOSED) event.stopImmediatePropagation();
  });
  window.addEventListener("pagehide", () => socket.removeEventListener("close", onClose));
  // when somebody goes back to a page that was left, the browser may restore it as it was, but without its connection
  window.addEventListener("pageshow", ({ persisted }) => {
    if (persisted) location.reload();
  });

  return (header, text) => {
    const message = frame(header, text);
    if (socket.readyState === WebSocket.CONNECTING) waiting.push(message);
    if (socket.readyState === WebSocket.OPEN) socket.send(message);
  };
}

function untilSeen(): Promise<void> {
  return new Promise((resolve) => {
    const look = () => document.hidden || resolve();
    document.addEventListener("visibilitychange", look);
    look();
  });
}

/** Any page that the container answers with is useful, such as the login page. It answers 503 only while it stops. */
function isContainerThere(): Promise<boolean> {
  return fetch(location.pathname, { method: "HEAD", redirect: "manual" }).then(
    ({ status }) => status < 500,
    () => false,
  );
}
