/*
 * Drives the container through a browser page against a scripted org and checks sessions,
 * requests, files, the device and the exchange between both applications. Tests send commands with
 * stage.execute and then look at the answer, at what the org has seen or at what was opened on the
 * machine. They share one stage and run in order: session, database, tokens and page carry over
 * from one to the next, so a test that changes the technician or closes the page has to restore
 * them for those after it.
 */
import { existsSync } from "node:fs";
import { readdir, readFile, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { json, ScriptedOrg } from "#container/testing/scripted-org";
import { Stage } from "#container/testing/stage";

const stage = new Stage("laptop");

beforeAll(() => stage.open());
afterAll(() => stage.close());
beforeEach(() => {
  // Resets what was scripted and recorded, but not the org's access tokens or its technician.
  // Setting the length to 0 empties the arrays in place, so whoever holds them goes on with the
  // same ones.
  stage.org.answers.clear();
  stage.org.seen.length = 0;
  stage.opened.length = 0;
  Object.assign(stage.container.switches, { noNetwork: false, locationOff: false, hasExplorer: false });
});

const query = { Uri: "/services/data/v35.0/query?q=x", RequestMethod: "GET", HttpRequestHeaders: "[]" };
const isOpen = () => stage.page.waitForURL(/offline-index/);
/**
 * The void drops the promise of the command, so evaluate returns at once. Waiting for an answer
 * would fail here, since signing out takes the page away.
 */
const signInAnew = async () => {
  await stage.page.evaluate(() => void execute("MISC", "SIGNOUT", {}));
  await stage.page.waitForEvent("load");
  await isOpen();
};

describe("the session", () => {
  it("outlives a restart, also without a connection", async () => {
    await isOpen();
    await stage.execute("SQL", "default", { SQL: "CREATE TABLE Account (Id)" });
    await stage.stop();
    // The org drops each request for a token, so the session that opens the page after the restart
    // can only come from the disk.
    stage.org.answers.set("/services/oauth2/token", (response) => response.destroy());
    await stage.start();
    await isOpen();
    // An empty list proves that the database has survived: a query of a table that doesn't exist
    // would fail.
    expect(await stage.execute("SQL", "default", { SQL: "SELECT * FROM Account" })).toMatchObject({ Result: "[]" });
    const { Result } = await stage.execute("MISC", "LOGININFO");
    expect(JSON.parse(Result)[0]).toMatchObject({
      UserName: "tech@demo.example",
      Locale: "de-DE",
      TimeZone: "Asia/Calcutta",
      TimeZoneOffSet: "+05:30",
    });
  });

  it("goes on when the data was damaged and put aside", async () => {
    await stage.stop();
    // The container is stopped before its files are cut, so that it doesn't hold or rewrite them.
    // They are searched for by name through all folders below the data folder.
    const files = (await readdir(stage.dataFolder, { recursive: true })).filter((name) => name.endsWith("klor.db"));
    for (const file of files) await truncate(join(stage.dataFolder, file), 100);
    await stage.start();
    await stage.page.getByRole("link", { name: "Noch einmal versuchen" }).click();
    await stage.page.getByRole("button", { name: "Beiseitelegen" }).waitFor();
    // Loads the same address in a frame within the page that shows the message, and waits until it
    // has loaded before reading its title.
    const inner = await stage.page.evaluate(async () => {
      const frame = document.body.appendChild(document.createElement("iframe"));
      frame.src = location.href;
      await new Promise((loaded) => frame.addEventListener("load", loaded));
      return frame.contentDocument?.title;
    });
    expect(inner).toBe("Application"); // if the inner page started over, the outer one would go on without its data
    await stage.page.getByRole("button", { name: "Beiseitelegen" }).click();
    // A schema without entries shows that the container goes on with a new database and not with
    // remains of the old one.
    expect(await stage.execute("SQL", "default", { SQL: "SELECT * FROM sqlite_master" })).toMatchObject({
      Result: "[]",
    });
    const kept = await readdir(stage.dataFolder, { recursive: true });
    // Exactly one copy was put aside under a name with "-damaged-" and digits, so the data can
    // still be recovered by hand.
    expect(kept.filter((name) => /-damaged-\d+.*klor\.db$/.test(name))).toHaveLength(1);
  });

  it("renews its token once for all requests that the org refuses", async () => {
    // With its tokens cleared, the org refuses the one that the container holds. The three
    // requests start together, so each of them is refused or waits for the new token.
    stage.org.accessTokens.clear();
    const replies = await Promise.all([1, 2, 3].map(() => stage.execute("HTTP", "default", query)));
    expect(replies.map(({ Status }) => Status)).toEqual([true, true, true]);
    // A second request for a token would mean that the three don't share one renewal.
    expect(stage.org.seen.filter(({ url }) => url.pathname.endsWith("/token"))).toHaveLength(1);
  });

  // None of these answers says that the technician's access has ended. The last comes closest: its
  // error is invalid_grant, as in a real refusal, and only the description tells that it will
  // pass.
  it.each([
    ["no answer", (response: import("node:http").ServerResponse) => void response.destroy()],
    ["the log-in page of a foreign network", json(200, "<html>Welcome to our café")],
    ["an org in trouble", json(503, { error: "temporarily_unavailable" })],
    ["an org that is closed at night", json(400, { error: "invalid_grant", error_description: "invalid login hours" })],
  ])("survives %s while it renews its token", async (_, answer) => {
    stage.org.accessTokens.clear();
    stage.org.answers.set("/services/oauth2/token", answer);
    const { Status, Result } = await stage.execute("HTTP", "default", query);
    // The page gets the 401 of its own request and not the answer to the renewal, so a 503 from
    // the token address shows as 401 too.
    expect([Status, JSON.parse(Result).StatusCode]).toEqual([false, 401]);
    stage.org.answers.clear();
    // The same request succeeds without a new sign-in, so the failed renewal hasn't cost the
    // session.
    expect(await stage.execute("HTTP", "default", query)).toMatchObject({ Status: true });
  });

  it("is no secret to anybody who reads the disk", async () => {
    const files = await readdir(stage.dataFolder, { recursive: true, withFileTypes: true });
    for (const file of files.filter((entry) => entry.isFile())) {
      // The tokens of the scripted org begin with these words, so finding one in a file would mean
      // that it was stored in plain text. The file's name is passed along to appear in the
      // failure.
      expect(String(await readFile(join(file.parentPath, file.name))), file.name).not.toMatch(/access-|refresh-/);
    }
  });

  it("ends with the org's refusal, and the technician signs in anew", async () => {
    stage.org.accessTokens.clear();
    stage.org.answers.set("/services/oauth2/token", json(400, { error: "invalid_grant" }));
    // The wait begins before the refusal is set off and is awaited after the click on OK, so the
    // load can't slip by in between.
    const signIn = stage.page.waitForEvent("load");
    stage.page.evaluate((query) => void execute("HTTP", "default", query), query);
    await stage.page.getByText("Ihr Zugang wurde beendet").waitFor();
    stage.org.answers.clear();
    // The tokens were cleared above; this one has to be valid again before the technician signs
    // in.
    stage.org.accessTokens.add("access-1");
    await stage.page.getByRole("button", { name: "OK" }).click();
    await signIn;
    await isOpen();
    expect(await stage.execute("HTTP", "default", query)).toMatchObject({ Status: true });
  });

  it("follows the org to another address, whether the old one refuses or leads there", async () => {
    const moved = await ScriptedOrg.start();
    // Scripts the answer to a renewal, which names the address where the org is to be found from
    // then on.
    const moveTo = ({ address }: ScriptedOrg) =>
      stage.org.answers.set("/services/oauth2/token", json(200, { access_token: "access-1", instance_url: address }));
    stage.org.accessTokens.clear();
    moveTo(moved);
    // The first address refuses the token, the renewal names the second one, and the request has
    // to be repeated there.
    expect(await stage.execute("HTTP", "default", query)).toMatchObject({ Status: true });

    stage.org.accessTokens.add("access-1");
    // The way back: now the second address answers the query with a redirect instead of a refusal.
    // Since the renewal names the first address again, the session also ends up where the later
    // tests need it.
    moveTo(stage.org);
    const Location = stage.org.address + query.Uri;
    moved.answers.set("/services/data/v35.0/query", (response) => response.writeHead(302, { Location }).end());
    expect(await stage.execute("HTTP", "default", query)).toMatchObject({ Status: true });
    moved.stop();
  });

  it("begins and is renewed also where the login server leads to the org for whose it is", async () => {
    const own = await ScriptedOrg.start();
    const { pathname } = new URL(own.identity);
    let refusal = "";
    // Without a token this address refuses, so whoever follows the redirect here has to bring the
    // authorization along, although the host has changed. While refusal is empty, a request with a
    // token learns who the technician is.
    own.answers.set(pathname, (response, request) => {
      const problem = request.headers.authorization ? refusal : "Missing_OAuth_Token";
      if (problem) response.writeHead(403).end(problem);
      else json(200, { user_id: "0051", username: "tech@demo.example" })(response, request);
    });
    stage.org.answers.set(pathname, (response) => response.writeHead(302, { Location: own.identity }).end());
    // The identity lies at the login server while the instance is the org's own server, so the two
    // addresses differ as the test needs it.
    const tokens = { refresh_token: "refresh-1", instance_url: own.address, id: stage.org.identity };
    stage.org.answers.set("/services/oauth2/token", json(200, { ...tokens, access_token: "access-1" }));
    await stage.page.evaluate(() => void execute("MISC", "SIGNOUT", {}));
    await stage.page.waitForEvent("load");
    await isOpen();
    expect(await stage.execute("HTTP", "default", query)).toMatchObject({ Status: true });

    // From now on the identity address refuses with a token as well as without. The org takes only
    // access-2, so the query forces a renewal, which has to succeed although nobody confirms the
    // identity.
    refusal = "Bad_OAuth_Token";
    own.accessTokens = new Set(["access-2"]);
    stage.org.answers.set("/services/oauth2/token", json(200, { ...tokens, access_token: "access-2" }));
    expect(await stage.execute("HTTP", "default", query)).toMatchObject({ Status: true });
    own.stop();
  });

  it("leaves nothing behind after signing out, and needs a connection to begin again", async () => {
    stage.container.switches.noNetwork = true;
    await stage.page.evaluate(() => void execute("MISC", "SIGNOUT", {}));
    await stage.page.getByRole("heading", { name: "Keine Verbindung" }).waitFor();
    // The session is gone from the disk even though the org couldn't be reached.
    expect(existsSync(join(stage.dataFolder, "session"))).toBe(false);
    await stage.page.goto(`${stage.container.origin}/asterwell-index.html`);
    await stage.page.getByRole("heading", { name: "Keine Verbindung" }).waitFor();
    stage.container.switches.noNetwork = false;
    await stage.page.getByRole("link", { name: "Noch einmal versuchen" }).click();
    await stage.page.waitForFunction(() => "execute" in globalThis);
    // Trying again has to lead to the explorer, whose address was asked for, and not to the
    // application's start page. The next step goes back to the application for the tests that
    // follow.
    expect(new URL(stage.page.url()).pathname).toBe("/asterwell-index.html");
    await stage.page.goto(stage.container.origin);
    await isOpen();
  });

  it("passes on why the org lets somebody not in", async () => {
    stage.org.answers.set("/services/oauth2/authorize", (response, { url }) => {
      // The refusal goes back the way a sign-in would: to the redirect address of the request and
      // with its state, so that it can be matched to the attempt.
      const { redirect_uri, state = "" } = Object.fromEntries(url.searchParams);
      const refusal = { error: "access_denied", error_description: "No right to use <this> application", state };
      response.writeHead(302, { Location: `${redirect_uri}?${new URLSearchParams(refusal)}` }).end();
    });
    await stage.page.evaluate(() => void execute("MISC", "SIGNOUT", {}));
    // The words in angle brackets must be visible. If the message were put into the page as
    // markup, "<this>" would vanish as an unknown element.
    await stage.page.getByText("No right to use <this> application").waitFor();
    stage.org.answers.clear();
    await stage.page.getByRole("link", { name: "Noch einmal versuchen" }).click();
    await isOpen();
  });

  it("begins also where the login server's front page leads to a single sign-on that answers browsers only", async () => {
    // The front page drops the connection, so a sign-in that asked there first would fail.
    stage.org.answers.set("/", (response) => response.destroy());
    await stage.page.evaluate(() => void execute("MISC", "SIGNOUT", {}));
    await stage.page.waitForEvent("load");
    expect(await stage.execute("HTTP", "default", query)).toMatchObject({ Status: true });
  });

  it("doesn't begin while the org doesn't say who has signed in", async () => {
    // The sign-in itself succeeds and yields tokens, but the identity comes back without a user,
    // so there is nobody to whom a session could belong.
    stage.org.answers.set(new URL(stage.org.identity).pathname, json(200, {}));
    await stage.page.evaluate(() => void execute("MISC", "SIGNOUT", {}));
    await stage.page.getByText("Der Server hat die Anmeldung nicht abgeschlossen").waitFor();
    stage.org.answers.clear();
    await stage.page.getByRole("link", { name: "Noch einmal versuchen" }).click();
    await isOpen();
  });

  it("passes no refused request on to the next technician", async () => {
    const { org } = stage;
    // Holds the query open: the promise resolves as soon as the org has it, and yields a function
    // that sends the 401 later. That way the refusal arrives after the technician has changed.
    const asked = new Promise<() => void>((resolve) => {
      org.answers.set("/services/data/v35.0/query", (...exchange) => resolve(() => json(401, [])(...exchange)));
    });
    await stage.page.evaluate((query) => void execute("HTTP", "default", query), query);
    const refuse = await asked;
    org.technician = "0052";
    org.accessTokens.add("access-2");
    const tokens = { access_token: "access-2", refresh_token: "refresh-1", instance_url: org.address };
    org.answers.set("/services/oauth2/token", json(200, { ...tokens, id: org.identity }));
    await signInAnew();
    // A repeated query would now be answered normally, so nothing but the container itself keeps
    // it from being sent under the second technician's token.
    org.answers.set("/services/data/v35.0/query", json(200, {}));
    refuse();
    await stage.execute("HTTP", "default", { ...query, Uri: "/services/data/v35.0/limits" });
    // The one query is that of the first technician. The request after the refusal goes to another
    // address, so it doesn't count here.
    expect(org.seen.filter(({ url }) => url.pathname.endsWith("/query"))).toHaveLength(1);

    // Gives the stage back to the first technician, whom the other tests expect.
    org.technician = "0051";
    org.answers.clear();
    await signInAnew();
  });

  it("doesn't end when the org refuses a new token to the technician before", async () => {
    const { org } = stage;
    org.accessTokens.clear();
    // Here the renewal is held open instead of the query. Its refusal arrives when a new session
    // has begun and must not end that one.
    const asked = new Promise<() => void>((resolve) => {
      org.answers.set("/services/oauth2/token", (...exchange) =>
        resolve(() => json(400, { error: "invalid_grant" })(...exchange)),
      );
    });
    await stage.page.evaluate((query) => void execute("HTTP", "default", query), query);
    const refuse = await asked;
    org.answers.clear();
    org.accessTokens.add("access-1");
    await signInAnew();
    // Forgets the sign-in's own requests, so that the list compared at the end holds only what
    // comes after the late refusal.
    org.seen.length = 0;
    refuse();
    await stage.page.waitForTimeout(300); // a page that is led to the login would never get the answer below
    expect(await stage.execute("HTTP", "default", query)).toMatchObject({ Status: true });
    // The query alone, without a request for a token: the new session still has its valid one.
    expect(org.seen.map(({ url }) => url.pathname)).toEqual(["/services/data/v35.0/query"]);
  });

  it.each(["its window goes", "a colleague signs in in another one"])(
    "leaves no window to the technician before when the message about its end has no answer, and %s",
    async (event) => {
      const { org, container, page } = stage;
      await isOpen();
      // The connection for the crash is opened while the page is still well, since it is needed
      // when the message already stands there.
      const inspector = await page.context().newCDPSession(page);
      const [explorer, another] = [await page.context().newPage(), await page.context().newPage()];
      await explorer.goto(`${container.origin}/asterwell-index.html`);
      await explorer.waitForFunction(() => "execute" in globalThis);
      org.accessTokens.clear();
      org.answers.set("/services/oauth2/token", json(400, { error: "invalid_grant" }));
      await explorer.evaluate((query) => void execute("HTTP", "default", query), query);
      // Only the explorer has sent a request, but the end of the session is announced in both
      // windows. Nobody clicks OK in either.
      for (const window of [page, explorer]) await window.getByText("Ihr Zugang wurde beendet").waitFor();

      org.answers.clear();
      org.accessTokens.add("access-1");
      org.technician = "0052";
      // The explorer has to load anew by itself, without a click in it. The wait is set up before
      // the event that causes this.
      const left = explorer.waitForEvent("load");
      // A page that crashes may never answer the command, so it isn't awaited, and its failure is
      // ignored.
      if (event === "its window goes") void inspector.send("Page.crash").catch(() => {});
      else await another.goto(container.origin);
      await left;
      await explorer.waitForFunction(() => "execute" in globalThis);
      const { Result } = await explorer.evaluate(() => execute("MISC", "LOGININFO", {}));
      // The explorer now belongs to the second technician; with 0051 it would still show the one
      // before.
      expect(JSON.parse(Result)).toMatchObject([{ SFUserId: "0052" }]);

      // One of these windows may have crashed, so the third becomes the page of the stage before
      // the first technician signs in again.
      for (const window of [page, explorer]) await window.close();
      org.technician = "0051";
      stage.page = another;
      await another.goto(container.origin);
      await signInAnew();
    },
  );

  it("leads each window back to its own application", async () => {
    const explorer = await stage.page.context().newPage();
    await explorer.goto(`${stage.container.origin}/asterwell-index.html`);
    await explorer.waitForFunction(() => "execute" in globalThis);
    // The org stops at a page of its own, which holds both windows at the login until they are
    // reloaded.
    stage.org.answers.set("/services/oauth2/authorize", (response) => response.end("Sign in"));
    await stage.page.evaluate(() => void execute("MISC", "SIGNOUT", {}));
    const windows = [stage.page, explorer];
    for (const window of windows) await window.getByText("Sign in").waitFor();

    stage.org.answers.clear(); // so that the technician can sign in again
    // Reloading asks the org again, which now lets the technician through. Each window has to come
    // back to the path it started from.
    for (const window of windows) await window.reload();
    expect(windows.map((window) => new URL(window.url()).pathname)).toEqual([
      "/offline-index.html",
      "/asterwell-index.html",
    ]);
    await explorer.close();
  });
});

describe("requests", () => {
  // Each row has a command and what should reach the org. A query loses its body and becomes GET
  // even if it was sent as POST, while a read of the product's services becomes POST and keeps its
  // body. The last address also lacks its leading slash.
  it.each<[what: string, command: object, sent: object | undefined]>([
    [
      "a query goes as GET",
      { Uri: "/services/data/v35.0/query?q=x", RequestMethod: "POST", RequestBody: "{}" },
      { method: "GET", body: "" },
    ],
    [
      "a post to the feed stays one",
      { Uri: "/services/data/v35.0/chatter/feed-elements", RequestMethod: "POST", RequestBody: "{}" },
      { method: "POST", body: "{}" },
    ],
    [
      "a change stays one",
      { Uri: "/services/data/v35.0/sobjects/Account/1", RequestMethod: "patch", RequestBody: "{}" },
      { method: "PATCH", body: "{}" },
    ],
    [
      "a deletion stays one",
      { Uri: "/services/apexrest/x", RequestMethod: "DELETE", RequestBody: null },
      { method: "DELETE", body: "" },
    ],
    [
      "the product's services are read by POST",
      { Uri: "services/apexrest/x", RequestMethod: "GET", RequestBody: "{}" },
      { method: "POST", body: "{}" },
    ],
  ])("%s", async (_, command, sent) => {
    const { Result } = await stage.execute("HTTP", "default", command);
    // The scripted org answers with the method and body that it got. They are JSON within the
    // ResponseBody, which is itself part of a JSON text, hence the two steps.
    expect(JSON.parse(JSON.parse(Result).ResponseBody)).toEqual(sent);
  });

  it("take the token to no other host, however alike its address", async () => {
    const { port } = new URL(stage.org.address);
    // The same port under another host name, so the request still arrives and its headers can be
    // looked at.
    await stage.execute("HTTP", "default", { ...query, Uri: `http://localhost:${port}/services/data/x` });
    // Before the @, the org's address is merely user information; the host is localhost. A
    // comparison of how the address begins would be deceived.
    await stage.execute("HTTP", "default", { ...query, Uri: `${stage.org.address}@localhost:${port}/x` });
    // Without this, the empty list below would also come about if no request had arrived.
    expect(stage.org.seen.length).toBeGreaterThan(0);
    expect(stage.org.seen.filter(({ headers }) => headers.authorization)).toEqual([]);
  });

  it("store what they download, and nothing of what the org refuses", async () => {
    const place = { SourceObject: "Attachment", RecordId: "00P1", FileName: "00P1_plan.txt" };
    const body = "/services/data/v20.0/sobjects/Attachment/00P1/Body";
    const file = { FileName: "{DownloadDirectory}/00P1_plan.txt" };
    // After the 404 there must be no file under this name: neither an empty one nor one with the
    // text of the refusal.
    stage.org.answers.set(body, json(404, "gone"));
    expect(await stage.execute("HTTP", "DOWNLOAD", place)).toMatchObject({ Status: false });
    expect(await stage.execute("FILEIO", "READTEXTFILE", file)).toMatchObject({ Status: false });
    stage.org.answers.set(body, (response) => response.end("the plan"));
    expect(await stage.execute("HTTP", "DOWNLOAD", place)).toMatchObject({ Status: true });
    expect(await stage.execute("FILEIO", "READTEXTFILE", file)).toMatchObject({ Result: "the plan" });
  });

  it("end with the page that sends a file, since the next one sends it too", async () => {
    const FilePath = "{UploadDirectory}/photo.txt";
    await stage.execute("FILEIO", "WRITE", { FileName: FilePath, WriteContent: "" });
    const path = "/services/data/v20.0/sobjects/Attachment";
    // The org never answers the upload, so the connection closes only when the other side gives
    // up. That is what the promise waits for.
    const cut = new Promise<void>((resolve) => {
      stage.org.answers.set(path, (response) => response.on("close", resolve));
    });
    const file = { ParentId: "a0W1", FilePath, FileName: "photo.txt" };
    await stage.page.evaluate((file) => void execute("HTTP", "UPLOAD", file), file);
    // Reloads only once the upload has reached the org. Earlier, there might be no connection yet
    // that could be cut.
    await vi.waitFor(() => expect(stage.org.seen.some(({ url }) => url.pathname === path)).toBe(true));
    await stage.page.reload();
    await cut;
    await isOpen();
  });

  it("go to the oldest version of the API that the org still offers", async () => {
    // Asked for on the left, expected on the right. Of the offered versions 21, 31 and 60, the
    // lowest that isn't below 28 or 24 is 31. Version 35 isn't in the list, but as the org doesn't
    // refuse it, it stays.
    const paths = {
      "/services/Soap/api/28/": "/services/Soap/api/31/",
      "/services/data/v24.0/sobjects/Account/describe": "/services/data/v31.0/sobjects/Account/describe",
      "/services/data/v35.0/query": "/services/data/v35.0/query",
    };
    const file = "/sobjects/Attachment/00P1/Body";
    const place = { SourceObject: "Attachment", RecordId: "00P1", FileName: "plan.txt" };
    // The two interfaces say differently that a version is gone: SOAP by a fault with status 500,
    // REST by status 410.
    stage.org.answers.set("/services/Soap/api/28/", json(500, "<faultcode>sf:UNSUPPORTED_API_VERSION</faultcode>"));
    for (const version of [20, 21]) stage.org.answers.set(`/services/data/v${version}.0${file}`, json(410, "retired"));
    // At first even the list of versions is unavailable, so the download fails. That must not be
    // remembered, since the same download has to succeed below.
    stage.org.answers.set("/services/data/", json(503, [{ errorCode: "SERVER_UNAVAILABLE" }]));
    expect(await stage.execute("HTTP", "DOWNLOAD", place)).toMatchObject({ Status: false });
    // The list isn't in order, so taking the first entry would lead to 60.
    stage.org.answers.set(
      "/services/data/",
      json(200, [{ version: "60.0" }, { version: "21.0" }, { version: "31.0" }]),
    );
    for (const [Uri, left] of Object.entries(paths)) {
      expect(await stage.execute("HTTP", "default", { Uri })).toMatchObject({ Status: true });
      expect(stage.org.seen.at(-1)!.url.pathname).toBe(left);
    }
    // Version 21 is in the list but refuses this file, so the download has to get to 31, where the
    // file is scripted.
    stage.org.answers.set(`/services/data/v31.0${file}`, (response) => response.end("the plan"));
    expect(await stage.execute("HTTP", "DOWNLOAD", place)).toMatchObject({ Status: true });
  });
});

describe("the device", () => {
  it("asks for the code that no camera reads", async () => {
    // Isn't awaited yet: the command ends only when the technician has entered a code, which
    // happens in the next steps.
    const scan = stage.execute("MISC", "SCAN");
    await stage.page.getByRole("textbox").fill("4711");
    await stage.page.keyboard.press("Enter");
    expect(JSON.parse((await scan).Result)).toEqual([{ text: "4711", cancelled: false }]);
  });

  it("copies the chosen file beside one of the same name, or says why it can't", async () => {
    const photo = join(stage.dataFolder, "..", "photo 1.jpg");
    await writeFile(photo, "picture");
    // Stays registered for later choosers too, so both rounds and the failing attempt below get
    // the same file.
    stage.page.on("filechooser", (chooser) => chooser.setFiles(photo));
    for (const name of ["photo 1.jpg", "photo 1 2.jpg"]) {
      // Browsers open a file chooser only shortly after an action of the user, so each attempt
      // needs a click of its own.
      await stage.page.mouse.click(5, 5);
      const { Result } = await stage.execute("FILEIO", "BROWSEANDCOPYFILE", { DestinationPath: "{UploadDirectory}" });
      expect(JSON.parse(Result)).toEqual([{ OriginalFileName: name, FilePath: `{UploadDirectory}/${name}` }]);
      expect(await stage.execute("FILEIO", "READTEXTFILE", { FileName: `{UploadDirectory}/${name}` })).toMatchObject({
        Result: "picture",
      });
    }

    await stage.page.mouse.click(5, 5);
    // The destination is a file from the first round, so no folder can be there.
    const place = { DestinationPath: "{UploadDirectory}/photo 1.jpg" };
    expect(await stage.execute("FILEIO", "BROWSEANDCOPYFILE", place)).toMatchObject({
      Status: false,
      Result: "The file exists already: photo 1.jpg",
    });
  });

  it("keeps the latest usage reports, however long nobody takes them", async () => {
    // Two more than are kept: reports 1 and 2 are deleted, and report 3 is the oldest of the 50
    // that remain.
    for (let count = 1; count <= 52; count++) {
      await new Promise((pass) => setTimeout(pass, 2)); // reports are never written in the same millisecond
      await stage.execute("FILEIO", "QUEUEUSAGEDATA", { WriteContent: `report ${count}`, FilePath: "" });
    }
    const { Result } = await stage.execute("FILEIO", "LISTFILES", { FilePath: "{QueueDirectory}" });
    const files = (JSON.parse(Result).FileList as string[]).sort();
    expect(files).toHaveLength(50);
    expect(await stage.execute("FILEIO", "READTEXTFILE", { FileName: files[0] })).toMatchObject({ Result: "report 3" });
  });

  it("makes a PDF with the technician's pictures", async () => {
    const pixel = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
    await stage.execute("FILEIO", "WRITE", {
      FileName: "{UploadDirectory}/sign.png",
      WriteContent: pixel,
      isBase64Encoded: true,
    });
    const { Result: info } = await stage.execute("FILEIO", "FILEINFO", { FilePath: "{UploadDirectory}/sign.png" });
    // The first picture's address has a percent sign that begins no valid escape, so decoding it
    // fails; the PDF has to come about all the same. The second is the address that FILEINFO gave
    // for the stored picture.
    const htmlContent = `<html><h1>Visit</h1><img src="100%.png"><img src="${JSON.parse(info).FilePath}"></html>`;
    const { Result } = await stage.execute("MISC", "GENERATEPDF", { processId: "p", recordId: "r", htmlContent });
    // Without a DestinationPath, the copy goes to the upload folder, where the next command reads
    // it.
    await stage.execute("FILEIO", "COPYFILE", { FilePath: JSON.parse(Result)[0], TargetFileName: "visit.pdf" });
    const pdf = await stage.execute("FILEIO", "READTEXTFILE", { FileName: "{UploadDirectory}/visit.pdf" });
    // An image object within the file shows that the picture was really embedded and not just left
    // out.
    expect(pdf.Result).toMatch(/^%PDF-[\s\S]*\/Subtype \/Image/);
  });

  // A link without a scheme gets http. A phone number loses brackets and blanks, and its extension
  // follows after a comma. In the last row, latitude and longitude of "0" count as no position, so
  // the address is searched for instead.
  it.each<[method: string, parameters: object, target: string]>([
    ["BROWSER", { link: "maps.example/x y" }, "http://maps.example/x y"],
    ["TEL", { phone: "+49 (30) 123 ext. 4" }, "tel:+4930123,4"],
    [
      "SMS",
      { phone: "+49 (170) 55", message: "On my way & soon there" },
      "sms:+4917055?body=On%20my%20way%20%26%20soon%20there",
    ],
    [
      "GEO",
      { street: "Main St 1", city: "Salem", latitude: "0", longitude: "0" },
      "https://www.google.com/maps/search/?api=1&query=Main+St+1%2C+Salem",
    ],
  ])("leaves %s to the machine", async (method, parameters, target) => {
    expect(await stage.execute("MISC", method, parameters)).toMatchObject({ Status: true });
    expect(stage.opened).toEqual([target]);
  });

  it("opens documents and never runs a program", async () => {
    for (const name of ["manual.pdf", "invoice.exe"]) {
      await stage.execute("FILEIO", "WRITE", { FileName: `{DownloadDirectory}/${name}`, WriteContent: "x" });
    }
    const open = (FilePath: string) => stage.execute("FILEIO", "OPENFILE", { FilePath });
    // Paths may come with a backslash, which has to work on any system.
    expect(await open("{DownloadDirectory}\\manual.pdf")).toMatchObject({ Status: true });
    expect(await open("{DownloadDirectory}\\invoice.exe")).toMatchObject({ Status: false });
    expect(await stage.execute("MISC", "BROWSER", { link: "file:///etc/passwd" })).toMatchObject({ Status: false });
    // One entry alone: neither the program nor the file link has reached the machine. The dot in
    // the pattern stands for either kind of path separator.
    expect(stage.opened).toEqual([expect.stringMatching(/Download.manual\.pdf$/)]);
  });

  it("says why it knows no position", async () => {
    stage.container.switches.locationOff = true;
    expect(await stage.execute("LOCATION_TRACKING", "default")).toMatchObject({
      Status: false,
      Permission: "Application Location Service Setting is disabled by the User",
    });
  });
});

it("answers commands in their order, failures too", async () => {
  const order = await stage.page.evaluate(() => {
    const done: string[] = [];
    // Notes the order in which answers arrive. "SELECT nothing" fails for lack of such a column,
    // but its promise is fulfilled too, with a false Status, so it takes its place in the list.
    const run = (name: string, SQL: string) => execute("SQL", "default", { SQL }).then(() => done.push(name));
    const statements = ["SELECT 1", "SELECT nothing", "SELECT 2", "SELECT nothing", "SELECT 3"];
    return Promise.all(statements.map((SQL, index) => run(`${index}`, SQL))).then(() => done);
  });
  expect(order).toEqual(["0", "1", "2", "3", "4"]);
});

it("joins the pages of a long command and refuses what it doesn't know", async () => {
  // Long enough to be sent in several parts. Each "ä" takes two bytes in UTF-8, so a character
  // torn apart at a seam would show in the comparison.
  const WriteContent = "ä".repeat(250_000);
  await stage.execute("FILEIO", "WRITE", { FileName: "{UploadDirectory}/long.txt", WriteContent, isQuillsheet: true });
  const { Result } = await stage.execute("FILEIO", "READTEXTFILE", { FileName: "{UploadDirectory}/long.txt" });
  expect(Result).toBe(WriteContent);
  expect(await stage.execute("MISC", "FLY")).toMatchObject({
    Status: false,
    Result: "MISC/FLY is not available on this device",
  });
});

it("answers on after a command that is none", async () => {
  // Calls the bridge directly with a lone brace, which is no complete JSON. The command after it
  // shows that the connection still works.
  await stage.page.evaluate(() => (external as unknown as { execute(text: string): void }).execute("{"));
  expect(await stage.execute("MISC", "DEVICEINFO")).toMatchObject({ Status: true });
});

it("reads from the org for a page that asks as if it came from there", async () => {
  const answer = await stage.page.evaluate(async () => {
    const answer = await fetch("/services/data/v24.0/query?q=x");
    return [answer.headers.get("Content-Security-Policy"), await answer.json()];
  });
  // otherwise a document from there could do everything that the application may do
  expect(answer).toEqual(["sandbox", { method: "GET", body: "" }]);
  // The page has sent no token of its own, so the container has added it.
  expect(stage.org.seen.at(-1)).toMatchObject({ headers: { authorization: expect.stringContaining("OAuth access-") } });
});

it("says that it has stopped, also to a page that is still loading", async () => {
  const page = await stage.page.context().newPage();
  // Runs before the scripts of the page and sends its WebSocket to an address where nobody
  // listens, so that to the page the container seems to have stopped.
  await page.addInitScript(() => {
    const Line = WebSocket;
    globalThis.WebSocket = class extends Line {
      constructor() {
        super("/nowhere");
      }
    };
  });
  // Holds up the parser for a second ahead of the body. The connection breaks meanwhile, so the
  // message has to wait until there is a body to show it in.
  await page.route("**/slow.js", async (route) => {
    await new Promise((pass) => setTimeout(pass, 1000));
    await route.fulfill({ contentType: "text/javascript", body: "" });
  });
  await page.route("**/offline-index.html", (route) =>
    route.fulfill({
      contentType: "text/html",
      body: '<script src="external.js"></script><script src="slow.js"></script><body>',
    }),
  );
  await page.goto(`${stage.container.origin}/offline-index.html`);
  await page.getByText("Die Anwendung wurde beendet").waitFor();
  await page.close();
});

it("shows no pages of a newer state than its own until it is started again", async () => {
  // The note about the newer state lies beside the data folder. The running container has to
  // notice it at the next load and shows a message instead of pages that don't fit it.
  await writeFile(join(stage.dataFolder, "../built"), "newer");
  await stage.page.reload();
  await stage.page.getByText("Die Anwendung wurde aktualisiert").waitFor();
  await stage.stop();
  await stage.start();
  await isOpen();
});

it("carries messages and data between the two applications", async () => {
  stage.container.switches.hasExplorer = true;
  // The lock table makes the later UPDATE lock its record as well; without it, locking would be
  // left out.
  await stage.execute("SQL", "default", {
    SQLArray: [
      "CREATE TABLE Site (Id VARCHAR, Name VARCHAR)",
      "CREATE TABLE InstallBaseLock (Id VARCHAR UNIQUE, Object_Name VARCHAR)",
      "INSERT INTO Site VALUES ('a1', 'Hall 1')",
    ],
  });
  const window = stage.page.waitForEvent("popup");
  // Browsers block windows that open without an action of the user.
  await stage.page.mouse.click(5, 5);
  // The message is sent before the explorer's window exists, so it has to be kept until a handler
  // is registered there.
  await stage.execute("EXTERNALAPP", "SENDMESSAGE", { AppName: "Asterwell", externalRequest: '{"action":"VIEW"}' });
  const explorer = await window;
  // Asks as the same technician by default. The parameters are spread last, so a single request
  // can name another user.
  const ask = (method: string, parameters: object) =>
    explorer.evaluate(([method, parameters]) => execute("DATAACCESSAPI", method, parameters), [
      method,
      { userName: "tech@demo.example", objectName: "Site", ...parameters },
    ] as const);

  await explorer.waitForFunction(() => "execute" in globalThis);
  // The handler is given by name; the page's function of this name collects what arrives in
  // messages.
  await explorer.evaluate(() => execute("SETMESSAGEHANDLER", "SETMESSAGEHANDLER", { handler: "takeMessage" }));
  await explorer.waitForFunction(() => messages.length > 0);
  expect(await explorer.evaluate(() => messages)).toEqual(['{"action":"VIEW"}']);

  const criteria = [{ name: "Id", operator: "=", value: "a1" }];
  await ask("UPDATE", { fields: [{ name: "Name", value: "Hall 2" }], criteria });
  // The join finds a row only if the UPDATE has also locked the record, so one answer proves both
  // the new name and the lock.
  const { Result } = await ask("SELECT", {
    query: "SELECT s.Name, Object_Name FROM Site s JOIN InstallBaseLock USING (Id)",
  });
  expect(JSON.parse(Result)).toEqual(["Response Code : 1", 'Output : [["Name:Hall 2","Object_Name:Site"]]']);

  // One reason for refusal each: a query that writes, a column name that tries to break out of its
  // quotes, a change that names no records and would hit the whole table, and a user who isn't
  // signed in here.
  const refused: [string, object][] = [
    ["SELECT", { query: "DELETE FROM Site" }],
    ["SELECT", { fields: [{ name: "Id` FROM Site; --" }], criteria }],
    ["UPDATE", { fields: [{ name: "Name", value: "" }], criteria: [] }],
    ["SELECT", { query: "SELECT 1", userName: "somebody@else.example" }],
  ];
  for (const [method, parameters] of refused) expect(await ask(method, parameters)).toMatchObject({ Status: false });
});
