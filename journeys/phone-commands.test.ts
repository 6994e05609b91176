import type { Browser } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { json, ScriptedOrg } from "#container/testing/scripted-org";
import type { File } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { openBrowser } from "./browser.ts";
import { Device, openOrg } from "./device.ts";

interface Reply {
  Status?: boolean;
  Result?: string;
  Permission?: string;
}

let browser: Browser;
let org: ScriptedOrg;
let elsewhere: ScriptedOrg;
let phone: Device;

beforeAll(async () => {
  browser = await openBrowser();
  [org, elsewhere] = [await openOrg(), await ScriptedOrg.start()];
  phone = new Device(browser, "phone", org.address);
  await phone.start();
  await phone.tapSignIn();
  await phone.waitUntilRunning();
});

afterAll(async () => {
  await phone.throwAway();
  await browser.close();
  org.stop();
  elsewhere.stop();
});

/** Sends commands all at once, as the application does, and returns the replies up to that of the last command. */
function send(...commands: [type: string, method: string, parameters?: object][]): Promise<Reply[]> {
  return phone.page.evaluate(
    (commands) =>
      new Promise((resolve) => {
        const replies: Reply[] = [];
        const page = globalThis as unknown as {
          takeReply: (reply: Reply & { RequestId: string }) => void;
          external: { execute(text: string): void };
        };
        page.takeReply = ({ RequestId, Status, Result, Permission }) => {
          replies.push({ Status, Result, Permission });
          if (RequestId === String(commands.length - 1)) resolve(replies);
        };
        for (const [index, [Type, MethodName, parameters = {}]] of commands.entries()) {
          const command = { Type, MethodName, RequestId: String(index), jsCallback: "takeReply" };
          const ParameterString = JSON.stringify(parameters);
          page.external.execute(JSON.stringify({ ...command, ParameterString, TotalPages: 1, CurrentPage: 1 }));
        }
      }),
    commands,
  );
}

it.each([
  { uri: "/services/data/v35.0/query?q=x", method: "POST", body: "x", sent: { method: "GET", body: "" } },
  { uri: "/services/data/v35.0/feed-items", method: "POST", body: "x", sent: { method: "POST", body: "x" } },
  { uri: "/services/data/v35.0/sobjects/Account", method: "post", body: "x", sent: { method: "POST", body: "x" } },
  { uri: "/services/data/v35.0/sobjects/Account/1", method: "PATCH", body: "x", sent: { method: "PATCH", body: "x" } },
  { uri: "/services/apexrest/x", method: "DELETE", body: "", sent: { method: "DELETE", body: "" } },
  { uri: "services/data/v35.0/sobjects", method: "GET", body: "", sent: { method: "GET", body: "" } },
  { uri: "services/apexrest/x", method: "GET", body: "x", sent: { method: "POST", body: "x" } },
])("sends $method $uri to the org as $sent.method, with the token", async ({ uri, method, body, sent }) => {
  await send(["HTTP", "default", { Uri: uri, RequestMethod: method, RequestBody: body }]);
  const seen = org.seen.at(-1)!;
  expect({ method: seen.method, body: seen.body }).toEqual(sent);
  expect(seen.headers.authorization).toBe("OAuth access-1");
});

it("writes nothing where somebody has written since", async () => {
  const [late] = await send(["SQL", "default", { SQLArray: ["DELETE FROM ClientCache"], WritesBefore: 0 }]);
  expect(late).toMatchObject({ Status: false, Result: "Somebody has written since" });
});

it("calls the office's own services through the container, wherever they are: the web view may call them twice", async () => {
  const HttpRequestHeaders = JSON.stringify([{ Header: "SOAPAction", Value: "Bill" }]);
  await send(["HTTP", "default", { Uri: "/services/office/Billing", RequestBody: "x", HttpRequestHeaders }]);
  expect(org.seen.at(-1)).toMatchObject({ method: "POST", body: "x" });
  expect(org.seen.at(-1)!.headers.origin).toBeUndefined(); // requests from pages would have an origin
});

it("asks a server in the way that a snippet names, wherever the server is", async () => {
  const place = elsewhere.address;
  elsewhere.answers.set("/stock", json(200, []));
  const asked = [
    { url: "/services/apexrest/Office/parts?x=1" },
    { url: `${org.address}/services/apexrest/Office/parts`, headers: { Authorization: "OAuth old" } },
    { url: `${org.address}/services/data/v35.0/query?q=x` },
    { url: "/services/data/v35.0/query?q=x", async: false },
    { url: `${place}/stock`, headers: { Authorization: "Basic office" } },
    { url: `${place}/stock`, headers: { Authorization: "OAuth access-1" }, type: "POST", data: "x" },
  ];
  await phone.page.evaluate(async (asked) => {
    for (const request of asked) await $EXPR.ajax(request);
  }, asked);
  const seen = [...org.seen.slice(-4), ...elsewhere.seen.slice(-2)];
  expect(seen.map(({ method, headers }) => `${method} ${headers.authorization}`)).toEqual([
    ...Array(4).fill("GET OAuth access-1"),
    "GET Basic office",
    "POST undefined",
  ]);
});

it("takes to the org what snippets and online services ask of it", async () => {
  const [read, called] = await phone.page.evaluate(async () => {
    const services = KLOR.getClient().getServiceInstance("com.tarvonel.client.sal.service.factory")!;
    const service = services.createServiceManager({ endPoint: "Visits" }).createService();
    const called = new Promise((resolve) => {
      for (const type of ["REQUEST_COMPLETED", "REQUEST_ERROR"]) service.bind(type, ({ data }) => resolve(data));
    });
    service.callMethodAsync({ methodName: "plan", data: { day: 1 } });
    return [await $EXPR.ajax({ url: "/services/data/v35.0/query?q=x" }), await called];
  });
  expect(read).toEqual({ method: "GET", body: "" });
  expect(called).toEqual({ method: "POST", body: '{"day":1}' });

  phone.container.switches.networkDelay = 2000;
  const late = phone.page.evaluate(
    () => new Promise((tell) => $EXPR.ajax({ url: "/services/data", timeout: 50 }).fail((_, status) => tell(status))),
  );
  expect(await late).toBe("timeout");
  phone.container.switches.networkDelay = 0;
});

it("asks the oldest version of the data API that the org still offers", async () => {
  const Uri = "/services/data/v24.0/sobjects/Account/describe";
  org.answers.set(Uri, json(410, "retired"));
  org.answers.set("/services/data/", json(200, [{ version: "60.0" }, { version: "31.0" }]));
  expect(await send(["HTTP", "default", { Uri }])).toMatchObject([{ Status: true }]);
  expect(org.seen.at(-1)!.url.pathname).toBe("/services/data/v31.0/sobjects/Account/describe");
});

it("says in the words that screens know that nobody has answered", async () => {
  org.answers.set("/services/apexrest/silent", (response) => response.destroy());
  const [reply] = await send(["HTTP", "default", { Uri: "/services/apexrest/silent" }]);
  expect(reply).toMatchObject({ Status: false, Result: "No answer" });
});

it("waits for a long answer as long as it goes on", async () => {
  const PATIENCE = 2500;
  org.answers.set("/services/apexrest/long", async (response) => {
    for (let sent = 0; sent < PATIENCE + 500; sent += 250) {
      response.write("x".repeat(250));
      await new Promise((pass) => setTimeout(pass, 250));
    }
    response.end();
  });
  const setPatience = (minutes: number) =>
    phone.page.evaluate((minutes) => {
      (globalThis as unknown as { HTTP: { setTimeout(minutes: number): void } }).HTTP.setTimeout(minutes);
    }, minutes);
  await setPatience(PATIENCE / 60_000);
  const [reply] = await send(["HTTP", "default", { Uri: "/services/apexrest/long" }]);
  await setPatience(3);
  expect(JSON.parse(reply!.Result!).ResponseBody).toHaveLength(PATIENCE + 500);
});

it("keeps the token from other hosts, also from one whose address begins like the org's", async () => {
  elsewhere.accessTokens = new Set([""]);
  for (const address of [elsewhere.address, elsewhere.address.replace("http://", `${org.address}@`)]) {
    await send(["HTTP", "default", { Uri: `${address}/x` }]);
  }
  const asked = elsewhere.seen.filter(({ url }) => url.pathname === "/x");
  expect(asked).not.toEqual([]);
  expect(asked.filter(({ headers }) => headers.authorization?.startsWith("OAuth"))).toEqual([]);
});

it("answers every command once, but for receipts and what nobody knows", async () => {
  const replies = await send(
    ["LOG", "LOG"],
    ["GENERATEREPORT", "DEFAULT"],
    ["NOTHING", "default"],
    ["SIGNATURECAPTURE", "DEFAULT"],
    ["FILEIO", "READOPENFILE"],
    ["HTTP", "default", { HttpRequestHeaders: "{unreadable" }],
    ["DATAACCESSAPI", "SELECT"],
  );
  const refusal = (what: string) => ({ Status: false, Result: `${what} is not available on this device` });
  expect(replies).toEqual([
    refusal("GENERATEREPORT/DEFAULT"),
    refusal("SIGNATURECAPTURE/DEFAULT"),
    refusal("FILEIO/READOPENFILE"),
    { Status: false, Result: expect.stringContaining("JSON") },
    {},
  ]);
});

it("runs statements in the order of their commands, and joins those that come in pieces", async () => {
  const long = "x".repeat(250_000);
  const lengths = await phone.page.evaluate(async (long) => {
    const { execQuery } = com.tarvonel.client.offline.sal.model.utils;
    void execQuery({ query: "CREATE TABLE t (a)" });
    const text = JSON.stringify({ SQL: `INSERT INTO t VALUES ('${long}')` });
    const pieces = text.match(/.{1,100000}/g)!;
    for (const [index, ParameterString] of pieces.entries()) {
      const command = { Type: "SQL", MethodName: "default", RequestId: "in pieces", ParameterString };
      external.execute(JSON.stringify({ ...command, CurrentPage: index + 1, TotalPages: pieces.length }));
    }
    return execQuery({ query: "SELECT length(a) AS n FROM t" });
  }, long);
  expect(lengths).toEqual([{ n: long.length }]);
});

it("answers the explorer through its own handler", async () => {
  const reply = await phone.page.evaluate(
    () =>
      new Promise((resolve) => {
        const ParameterString = JSON.stringify({ SQL: "SELECT 1 AS one" });
        const command = { Type: "SQL", MethodName: "default", RequestId: "id1", ParameterString, TotalPages: 1 };
        const { execute } = (globalThis as unknown as { external: Record<string, (...a: unknown[]) => void> }).external;
        execute!(JSON.stringify(command), (_: unknown, reply: unknown) => resolve(reply));
      }),
  );
  expect(reply).toEqual({ Status: true, Result: '[{"one":1}]' });
});

it("keeps files where they belong, whole and as short as they are", async () => {
  const FileName = "{UploadDirectory}\\notes\\a.txt";
  const outside = "{DownloadDirectory}/../../outside.txt";
  const run = async (method: string, parameters: object) => (await send(["FILEIO", method, parameters]))[0];

  await run("WRITE", { FileName, WriteContent: "a long text", isQuillsheet: true });
  await run("WRITE", { FileName, WriteContent: "Łódź", isQuillsheet: true });
  await run("WRITELINE", { FileName, WriteContent: "!" });
  expect(await run("READTEXTFILE", { FileName })).toEqual({ Status: true, Result: "Łódź!" });

  expect(await run("COPYFILE", { FilePath: FileName, TargetFileName: "b.txt" })).toMatchObject({ Status: true });
  expect(await run("LISTFILES", { FilePath: "{UploadDirectory}/" })).toEqual({
    Status: true,
    Result: expect.stringContaining('"{UploadDirectory}/b.txt"'),
  });

  expect(await run("WRITE", { FileName: outside, WriteContent: "x" })).toMatchObject({ Status: false });
  expect(await run("COPYFILE", { FilePath: FileName, TargetFileName: "../../outside.txt" })).toMatchObject({
    Status: false,
  });
});

it("reads from a file the text that was written into it", async () => {
  const text = await phone.page.evaluate(() => {
    const name = "com.tarvonel.client.offline.sal.model.nativeservice.File";
    const file = KLOR.create<File>(name, "{UploadDirectory}/place.txt");
    file.write("Größe in Łódź");
    return new Promise((resolve) => file.read((_, text) => resolve(text)));
  });
  expect(text).toBe("Größe in Łódź");
});

it("answers scripts of the office through their callbacks, also after a failure", async () => {
  const answers = await phone.page.evaluate(`(async () => {
    const answer = (ask, given) => new Promise((done) => ask({ ...given, onSuccess: done, onError: done, callback: done }));
    const FileName = "{UploadDirectory}/script.txt";
    const session = { instanceUrl: external.getOauthCredentials().instance_url, sessionId: "access-1" };
    return [
      await answer(FILEIO.writeTextFile, { operationData: { FileName, WriteContent: "x" } }),
      await answer(FILEIO.readTextFile, { operationData: { FileName } }),
      (await answer(FILEIO.browseAndCopyFile, { operationData: { DestinationPath: "../.." } })).message,
      await answer(OAUTH.checkVersion, session),
      await answer(OAUTH.checkVersion, { ...session, instanceUrl: "http://127.0.0.1:1" }),
      (await answer(DBAL.query, { query: "SELECT 1 AS one" })).text,
      await answer(DBAL.query, { query: "SELECT" }),
      await answer(HTTP.sendRequest, { uri: "config.json" }).then((body) => typeof JSON.parse(body)),
      await answer(HTTP.sendRequest, { uri: "http://127.0.0.1:1" }),
      (await answer(OAUTH.getUserInfo)).IsSuccessful,
      await new Promise((done) => KLORPlugin.getLoginUrl(done, done)),
      await new Promise((done) => KLORPlugin.sendSMS(null, () => done("over"), done)),
    ];
  })()`);
  expect(answers).toEqual([
    { Status: true, Result: "Successfully written to file" },
    { Status: true, Result: "x" },
    expect.stringContaining("Unable to find destination directory."),
    true,
    false,
    '[{"one":1}]',
    "incomplete input",
    "object",
    "No answer",
    true,
    org.address,
    "over",
  ]);
  expect(phone.opened.splice(0)).toEqual(["sms:?body="]);
});

it("tells whether there is a connection, and why there is no position", async () => {
  await phone.setNetwork(false);
  expect(await send(["CHECKCONNECTIVITY", "default", { delay: 1 }])).toEqual([{ Status: true, Result: "false" }]);
  phone.container.switches.noNetwork = false;

  expect(await send(["LOCATION_TRACKING", "default"])).toEqual([
    {
      Status: false,
      Result: "Unable to determine location.",
      Permission: "Application Location Service Setting is disabled by the User",
    },
  ]);
});

it("says whether a link could be opened: a step of a wizard may lead to a program that isn't there", async () => {
  const open = (link: string) => send(["MISC", "BROWSER", { link }]);
  expect(await open("maps.example")).toEqual([{ Status: true, Result: "" }]);
  expect(await open("pumptool://orders")).toEqual([{ Status: false, Result: expect.any(String) }]);
  expect(phone.opened).toEqual(["http://maps.example"]);
});
