/*
 * Sends requests to real HTTP servers on free loopback ports, mainly to check what counts as
 * silence in uploads and answers. The timers are real too, so each delay is chosen to fit the
 * timeout of its request. Every test puts its server into the shared variable, through which its
 * connections are closed afterwards.
 */
import { once } from "node:events";
import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { setTimeout } from "node:timers/promises";
import { afterEach, expect, it } from "vitest";
import { Network, textOf } from "#container/network";
import { allOff } from "#container/switches";

let server: Server;
afterEach(() => server.closeAllConnections());

async function ask(timeout: number, answer: (response: ServerResponse) => Promise<unknown>): Promise<string> {
  server = createServer((_, response) => void answer(response)).listen(0, "127.0.0.1");
  await setTimeout(10);
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  return new Network(url, allOff()).request({ url, method: "GET", timeout }, async (_, chunks) => textOf(chunks));
}

it("lets a large file take its time on a slow line, and says how long it is", async () => {
  const body = "x".repeat(30_000_000);
  server = createServer(async (request, response) => {
    let length = 0;
    for await (const chunk of request) {
      // True when this chunk crosses a full million bytes. That makes about thirty pauses of 150
      // ms, or 4.5 seconds, so the upload outlasts its timeout of 3 seconds and succeeds only if
      // the pieces sent keep restarting the timer.
      const isLater = Math.floor((length + chunk.length) / 1_000_000) > Math.floor(length / 1_000_000);
      length += chunk.length;
      if (isLater) await setTimeout(150);
    }
    response.end(`${length} of ${request.headers["content-length"]}`);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const request = { url, method: "POST", body, timeout: 3000 };
  const answer = new Network(url, allOff()).request(request, async (_, chunks) => textOf(chunks));
  expect(await answer).toBe("30000000 of 30000000");
});

it("sends a large file once more to where the server leads", async () => {
  server = createServer(async (request, response) => {
    const { length } = await text(request);
    if (request.url === "/moved") response.end(`${length}`);
    else response.writeHead(307, { Location: "/moved" }).end();
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  // Long enough to be sent in pieces. Status 307 keeps the method and the body, so the body has to
  // give its stream a second time.
  const request = { url, method: "POST", body: "x".repeat(2_000_000), timeout: 3000 };
  const answer = new Network(url, allOff()).request(request, async (_, chunks) => textOf(chunks));
  expect(await answer).toBe("2000000");
});

it("waits for a long answer that comes slowly, and not for one that only drips", async () => {
  const piece = "x".repeat(1000);
  // Twelve pauses of 100 ms exceed the timeout of 1000 ms, but every piece brings more than the
  // 100 bytes that restart the timer.
  const slow = ask(1000, async (response) => {
    for (let count = 0; count < 12; count++) {
      response.write(piece);
      await setTimeout(100);
    }
    response.end();
  });
  expect(await slow).toBe(piece.repeat(12));

  // After the first byte, 50 more are needed within 500 ms to restart the timer, and only about
  // ten arrive.
  const dripping = ask(500, async (response) => {
    while (!response.destroyed) {
      response.write("x");
      await setTimeout(50);
    }
  });
  await expect(dripping).rejects.toThrow("Request Timeout");
});

it("leaves out the invisible mark before a text, as web views do", async () => {
  expect(await ask(1000, async (response) => response.end('\ufeff{"name":"Zoë"}'))).toBe('{"name":"Zoë"}');
});
