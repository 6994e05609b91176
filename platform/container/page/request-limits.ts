import type { Reception } from "#container/page/wire";

/** A port that answers nobody. */
const NOWHERE = "http://127.0.0.1:9/";

/**
 * The page of a phone sends its requests itself, past the container. So that a lost or slow connection holds for them too,
 * they lead nowhere, or wait.
 */
export function limitRequests(reception: () => Reception | undefined): void {
  const { open, send } = XMLHttpRequest.prototype;
  const isElsewhere = (url: string | URL) => new URL(url, document.baseURI).origin !== location.origin;

  XMLHttpRequest.prototype.open = function (method: string, url: string | URL, isAsync: boolean = true) {
    return open.call(this, method, isElsewhere(url) && reception()?.connection === "none" ? NOWHERE : url, isAsync);
  };
  XMLHttpRequest.prototype.send = function (body) {
    const delay = reception()?.delay;
    if (delay) setTimeout(() => send.call(this, body), delay);
    else send.call(this, body);
  };
}
