/** The services of a login server that get forms with secrets, such as a refresh token. */
const LOGIN_SERVICE = /\/services\/oauth2\/(token|revoke)$/;
const MOVED = [301, 302, 307, 308];
const MOST_MOVES = 5;

/**
 * Like `fetch`, but also finds a login server that has moved: `fetch` would arrive there without the form, or take it to anybody.
 * The form goes on only from one safe address to another.
 */
export async function fetchSafely(
  url: string,
  request: RequestInit,
  isSafe: (address: URL) => boolean,
): Promise<Response> {
  if (!LOGIN_SERVICE.test(url)) return fetch(url, request);
  let address = new URL(url);
  for (let moves = 0; ; moves++) {
    const response = await fetch(address, { ...request, redirect: "manual" });
    const place = response.headers.get("location");
    if (!place || !MOVED.includes(response.status) || moves === MOST_MOVES) return response;
    const next = new URL(place, address);
    if (!isSafe(address) || !isSafe(next)) return response;
    await response.body?.cancel();
    address = next;
  }
}
