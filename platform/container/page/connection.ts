import { showNotice } from "#container/page/dialogs";
import { type FromContainer, type FromPage, frame, unframe } from "#container/page/wire";

type Send = (header: FromPage, text?: string) => void;

/** Opens the page's line to the container. What is sent before it stands waits its turn. */
export function connect(take: (header: FromContainer, text: string) => void): Send {
  const socket = new WebSocket("/container");
  const waiting: string[] = [];
  const { locale, timeZone } = new Intl.DateTimeFormat().resolvedOptions();

  socket.addEventListener("open", () => {
    const secret = localStorage.getItem("secret") ?? "";
    socket.send(frame({ kind: "hello", secret, page: location.pathname, locale, timeZone }));
    for (const message of waiting.splice(0)) socket.send(message);
  });
  let isReplaced = false;
  let begun = "";
  socket.addEventListener("message", ({ data }) => {
    const [header, text] = unframe<FromContainer>(data);
    const whole = begun + text;
    begun = header.kind === "piece" ? whole : "";
    if (header.kind === "replaced") isReplaced = true;
    if (header.kind !== "piece") take(header, whole);
  });

  const notice = () => {
    if (!isReplaced) return showNotice("The application has stopped. Please start it again.");
    const workHere = { label: "Work here", onclick: () => location.reload() };
    return showNotice("The application goes on in another window.", workHere);
  };
  socket.addEventListener("close", notice);
  window.addEventListener("pagehide", () => socket.removeEventListener("close", notice));

  return (header, text) => {
    const message = frame(header, text);
    if (socket.readyState === WebSocket.CONNECTING) waiting.push(message);
    else socket.send(message);
  };
}
