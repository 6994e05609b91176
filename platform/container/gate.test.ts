/*
 * Sends requests to one running container, with right and wrong host names, cookies and secrets,
 * and checks which of them get through. `beforeAll` opens the stage that the tests share and takes
 * the cookie and the secret from its page, so nothing can be asked before it has finished. Most
 * tests go through `ask`; the later ones use a raw socket or a browser page, where the closing of
 * a connection is what counts.
 */
import { readFile, stat, writeFile } from "node:fs/promises";
import { request } from "node:http";
import { connect } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, expect, it } from "vitest";
import { Stage } from "#container/testing/stage";

const stage = new Stage("laptop");
let cookie: string;
let secret: string;

beforeAll(async () => {
  await stage.open();
  await stage.execute("FILEIO", "WRITE", { FileName: "{UploadDirectory}/visit.txt", WriteContent: "Hall 1" });
  // Lies in the data folder but outside the application's files; the tests with ".." in the path
  // look for its words in the answer.
  await writeFile(join(stage.dataFolder, "technicians", "secret.txt"), "nobody's business");
  const [pass] = await stage.page.context().cookies();
  cookie = `${pass!.name}=${pass!.value}`;
  secret = await stage.page.evaluate(() => localStorage.getItem("secret")!);
});
afterAll(() => stage.close());

/** Sends a request with any headers, as an attacker could. */
function ask(path: string, headers: Record<string, string>, body?: string): Promise<{ status: number; text: string }> {
  return new Promise((resolve, reject) => {
    const { port } = new URL(stage.container.origin);
    const { host: Host } = new URL(stage.container.origin);
    // Connects by number, so the run's host name needn't resolve, and names the host only in the
    // header. `headers` comes last, so that a test can replace `Host`.
    const options = {
      host: "127.0.0.1",
      port,
      path,
      headers: { Host, ...headers },
      method: body === undefined ? "GET" : "POST",
    };
    request(options, async (response) => {
      let text = "";
      for await (const chunk of response) text += chunk;
      resolve({ status: response.statusCode!, text });
    })
      .on("error", reject)
      .end(body);
  });
}

const PICTURE = "/files/ferrodesk/Upload/visit.txt";
const FORM = { "Content-Type": "application/x-www-form-urlencoded" };
/**
 * Without `Origin`, this header decides whether a request counts as the page's own, so a case that
 * is to fail for another reason has to send it.
 */
const OWN = { "Sec-Fetch-Site": "same-origin" };

it("shows the web view of this run what it asks for", async () => {
  expect(await ask(PICTURE, { ...OWN, Cookie: cookie })).toEqual({ status: 200, text: "Hall 1" });
});

it.each<[who: string, path: string, headers: () => Record<string, string>, body?: string]>([
  ["another user of the machine", "/", () => ({})],
  ["another user who guesses", PICTURE, () => ({ ...OWN, Cookie: "pass=guess" })],
  ["another user with a secret of his own", "/enter", () => FORM, "secret=guess"],
  ["a page of another site that loads a picture", PICTURE, () => ({ "Sec-Fetch-Site": "cross-site", Cookie: cookie })],
  [
    "a page on another port",
    PICTURE,
    () => ({ "Sec-Fetch-Site": "same-site", Origin: "http://127.0.0.1:1", Cookie: cookie }),
  ],
  ["a name that was made to lead here", PICTURE, () => ({ ...OWN, Host: "evil.example", Cookie: cookie })],
  [
    "somebody who knows the port and the cookie, but not the name of this run",
    PICTURE,
    () => ({ ...OWN, Host: stage.container.origin.replace(/.*:/, "127.0.0.1:"), Cookie: cookie }),
  ],
  ["somebody who has caught the cookie and sends something", "/chosen/1", () => ({ ...OWN, Cookie: cookie }), "x"],
  [
    "a sign-in that the technician has not asked for",
    "/signed-in?code=code-1&state=x",
    () => ({ Host: stage.container.origin.replace(/.*:/, "localhost:") }),
  ],
])("refuses %s and tells nothing", async (_, path, headers, body) => {
  // The answer is the same for each case, so it doesn't reveal which check has failed.
  expect(await ask(path, headers(), body)).toEqual({
    status: 403,
    text: "Each start of the application has an address of its own. Please open the page that the latest one has named.",
  });
});

// `request` sends these paths as they stand, whereas a URL parser would resolve the dots first,
// even those written as "%2e".
it.each([
  "/files/ferrodesk/../../../secret.txt",
  "/files/ferrodesk/%2e%2e/%2e%2e/%2e%2e/secret.txt",
  "/files/ferrodesk/..%5c..%5c..%5csecret.txt",
  "/files/%2e%2e/secret.txt",
])("keeps to the application's files: %s", async (path) => {
  const { status, text } = await ask(path, { ...OWN, Cookie: cookie });
  expect(status).toBeGreaterThanOrEqual(400);
  expect(text).not.toMatch(/business|technicians/);
});

it("hangs up on a program that it refuses, which could keep it from ending", async () => {
  const { port } = new URL(stage.container.origin);
  const socket = connect(Number(port), "127.0.0.1");
  socket.write("GET /container HTTP/1.1\r\nHost: localhost\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n");
  // `text` resolves only when the other side ends the connection, so a socket left open would fail
  // the test by running out of time.
  expect(await text(socket)).toContain("403 Forbidden");
});

it("hangs up on a page without the secret", async () => {
  // The socket comes from the application's own page, so that only the secret in the greeting is
  // wrong.
  const closes = await stage.page.evaluate(async () => {
    const socket = new WebSocket("/container");
    socket.onopen = () => socket.send('{"kind":"hello","secret":"guess","page":"/","locale":"en","timeZone":"UTC"}\n');
    return new Promise((resolve) => socket.addEventListener("close", () => resolve(true)));
  });
  expect(closes).toBe(true);
});

it("is out of reach for a page of another site that opens it, and could replace it by a false sign-in", async () => {
  const stranger = await stage.page.context().newPage();
  await stranger.goto(stage.org.address);
  const isCutOff = stranger.evaluate(async (application) => {
    const opened = window.open(application)!;
    // `closed` also turns true when the browser cuts the tie between opener and opened page, as a
    // Cross-Origin-Opener-Policy does, though the window is still there.
    while (!opened.closed) await new Promise((resolve) => setTimeout(resolve, 50));
    return true;
  }, stage.container.origin);
  expect(await isCutOff).toBe(true);
});

it("keeps the way in and the key for the technician alone", async () => {
  const files = [fileURLToPath(stage.container.entrance), `${stage.dataFolder}.key`];
  // The mask keeps the rights of group and others: 0o600 leaves 0, but 0o644 would leave 0o044.
  for (const file of files) expect((await stat(file)).mode & 0o077).toBe(0);
  expect((await readFile(files[0]!, "utf8")).includes(secret)).toBe(true);
});
