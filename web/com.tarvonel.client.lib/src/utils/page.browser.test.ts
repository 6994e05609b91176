/*
 * Checks requests and window resizing in a browser. The requests that get an answer read blob
 * files, so no server is needed: `file` turns a text into an address, with a content type where
 * the case depends on one.
 */
import { expect, it, vi } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";

const file = (text: string, type = "") => URL.createObjectURL(new Blob([text], { type }));

it.each([
  ["data with comments, as declared by the server", { url: file("[1 /* one */]", "application/json") }, [1]],
  ["text where text is wanted", { url: file("[1]", "application/json"), dataType: "text" as const }, "[1]"],
  ["an answer that the page waits for", { url: file("done"), async: false }, "done"],
])("a request reads %s", async (_, options, data) => {
  const success = vi.fn();
  const request = KLOR.ajax({ ...options, success });
  // Only the row with `async: false` has this key, so its request must be settled as soon as
  // `ajax` returns.
  expect(request.state()).toBe("async" in options ? "resolved" : "pending");
  expect(await request).toEqual(data);
  expect(success).toHaveBeenCalledWith(data, "success", expect.any(XMLHttpRequest));
});

// A malformed address and a header name with a space make XMLHttpRequest throw; the caller must
// still hear of it through `fail`, as with a missing file.
it.each([
  ["error", { url: "blob:nowhere" }],
  ["error", { url: "blob:nowhere", async: false }],
  ["error", { url: "http://[" }],
  ["error", { url: file("done"), headers: { "no name": "" } }],
  ["parsererror", { url: file("{"), dataType: "json" as const }],
])("a request fails with the status %s: %o", async (status, options) => {
  const heard = await new Promise((resolve) =>
    KLOR.ajax(options).fail((_request: unknown, what: string) => resolve(what)),
  );
  expect(heard).toBe(status);
});

it("a request that the page waits for holds the answer", () => {
  expect(KLOR.ajax({ url: file("[1]", "application/json"), async: false })).toMatchObject({
    responseText: "[1]",
    status: 200,
  });
});

it("a request without data calls back on the caller's own object, and once more at the end", async () => {
  const heard: unknown[] = [];
  const screen = { hear: (...what: unknown[]) => heard.push(...what) };
  await KLOR.ajax({
    url: file("done"),
    data: null,
    context: screen,
    success(this: typeof screen, data: unknown) {
      this.hear(data);
    },
    complete(this: typeof screen, _request: XMLHttpRequest, status: string) {
      this.hear(status);
    },
  });
  expect(heard).toEqual(["done", "success"]);
});

it("a request carries lists and members, and what is added at the last moment", () => {
  const open = vi.spyOn(XMLHttpRequest.prototype, "open");
  const beforeSend = vi.fn((request: XMLHttpRequest) => {
    request.setRequestHeader("X-Office", "Kiel");
    // False cancels the request, hence the state "rejected" below. The header can only be set
    // because the request is already open by then.
    return false;
  });
  const data = { ids: [1, 2], place: { city: "Kiel" }, lines: [{ hours: 3 }], none: null };
  expect(KLOR.ajax({ url: "/orders", data, beforeSend }).state()).toBe("rejected");
  expect(beforeSend).toHaveBeenCalledOnce();
  // A list of plain values repeats `ids[]`, a list of objects needs the index in `lines[0]`, and
  // null becomes an empty value.
  expect(decodeURIComponent(String(open.mock.lastCall?.[1]))).toBe(
    "/orders?ids[]=1&ids[]=2&place[city]=Kiel&lines[0][hours]=3&none=",
  );
  open.mockRestore();
});

it("a burst of window sizes is told once, to the latest who asked", async () => {
  const first = vi.fn();
  const second = vi.fn();
  KLOR.onWindowResize(first);
  KLOR.onWindowResize(second);
  // Three events reach two listeners, which makes six calls of the job "windowResize". Each
  // replaces the one before, so only the last, from `second`, runs after 50 ms.
  for (let count = 0; count < 3; count++) window.dispatchEvent(new Event("resize"));
  await vi.waitFor(() => expect(second).toHaveBeenCalledOnce());
  expect(second).toHaveBeenCalledWith({ height: window.innerHeight, width: KLOR.getInnerWidth() });
  expect(first).not.toHaveBeenCalled();
});
