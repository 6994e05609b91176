/*
 * Drives the phone container through a real page, against a scripted org. The tests share one
 * stage and run in order, each starting from the workspace, sign-in and list of requests that the
 * earlier ones left behind. `call` reaches the services through the page, `signIn` goes the whole
 * way over the login page, and `openLogin` stops at the org so that a test can decide when and as
 * whom a login comes back. A test that is moved or run alone may therefore find another state than
 * it expects.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { json } from "#container/testing/scripted-org";
import { Stage } from "#container/testing/stage";

const stage = new Stage("tablet");

beforeAll(() => stage.open());
afterAll(() => stage.close());

async function call(service: string, action: string, ...args: unknown[]): Promise<unknown> {
  // Tests call this straight after a reload or restart, when the bridge may not be ready yet.
  await stage.page.waitForFunction(() => isReady);
  // The inner `call` is the page's own function, not this one. `evaluate` passes a single
  // argument, hence the array, and its content must be serializable.
  return stage.page.evaluate(([service, action, args]) => call(service, action, ...args), [
    service,
    action,
    args,
  ] as const);
}

it("runs statements for the page that has its key", async () => {
  const open = (key: unknown) => call("Database", "open", { name: "klor", key, bgType: 0, location: 2 });
  // An empty key is refused, so the page has to ask for the key first.
  await expect(open("")).rejects.toThrow("does not open with this key");
  await open(await call("Database", "key"));
  const statements = [
    { text: "CREATE TABLE kloro_User (User_Name VARCHAR)" },
    { text: "INSERT INTO kloro_User VALUES (?)", values: ["O'Neil"] },
    { text: "SELECT User_Name FROM kloro_User" },
  ];
  await call("Database", "transaction", { statements, rollBack: true });
  // Calls the bridge directly, because `rows` has an `item` function, which can't leave the page.
  // The callback picks out plain values instead.
  const name = await stage.page.evaluate(
    () =>
      new Promise((resolve) =>
        nativeBridge.call(
          "Database",
          "transaction",
          [{ statements: [{ text: "SELECT User_Name FROM kloro_User" }], rollBack: false }],
          ({ rows }) => resolve([rows.length, rows.item(0)]),
        ),
      ),
  );
  expect(name).toEqual([1, { User_Name: "O'Neil" }]);
  // The first run was kept although `rollBack` was true, so creating the table again fails.
  await expect(call("Database", "transaction", { statements, rollBack: true })).rejects.toThrow("already exists");
});

const signInState = async () => JSON.parse((await call("KLORGeneralPlugin", "getAuthorizationState")) as string);

async function signIn(technician = "0051"): Promise<void> {
  stage.org.technician = technician;
  const { login_page } = await signInState();
  await stage.leave(); // the org answers faster here than the container hears that the application's page has gone
  await stage.page.goto(stage.container.origin + login_page);
  await stage.page.waitForURL(/unified-index/);
}

it("keeps what the login page hands over until a page has dealt with it", async () => {
  await signIn();
  const tokens = { access_token: "access-1", refresh_token: "refresh-1", id: stage.org.identity };
  expect(await signInState()).toMatchObject(tokens);
  // The reload comes before `hideMenu`, so the new page must find the same tokens again.
  await stage.page.reload();
  expect(await signInState()).toMatchObject(tokens);
  await call("KLORGeneralPlugin", "hideMenu");
  expect(await signInState()).not.toHaveProperty("access_token");
});

/** Opens a login page. The returned function comes back from it, and returns where the window is led. */
async function openLogin(window = stage.page) {
  const { org, container } = stage;
  // A plain answer keeps the window at the org, where its address still shows the `redirect_uri`
  // and `state` that the container sent.
  org.answers.set("/services/oauth2/authorize", (response) => response.end("Sign in"));
  await window.goto(`${container.origin}/sign-in`);
  org.answers.clear();
  const { redirect_uri, state = "" } = Object.fromEntries(new URL(window.url()).searchParams);
  return async (refresh_token: string, technician = "0051") => {
    org.technician = technician;
    const tokens = { access_token: "access-1", refresh_token, instance_url: org.address, id: org.identity };
    org.answers.set("/services/oauth2/token", json(200, tokens));
    const callback = `${redirect_uri}?${new URLSearchParams({ code: "code-1", state })}`;
    // The redirect is not followed: the container has finished the sign-in by then, and the test
    // decides whether a window goes where it leads.
    const { headers } = await fetch(callback, { redirect: "manual" });
    org.answers.clear();
    return headers.get("location")!;
  };
}

/**
 * Covers all that the org has seen since the stage opened, so later tests expect the tokens of
 * earlier ones too. The body "token=refresh-7" becomes "refresh-7".
 */
const revoked = () =>
  stage.org.seen.filter(({ url }) => url.pathname.endsWith("/revoke")).map(({ body }) => body.replace("token=", ""));

it("ends a sign-in at the org that another one has replaced before any page could keep it", async () => {
  // With no page open, none can be storing the earlier tokens, so the container may end them at
  // once.
  await stage.leave();
  const comeBack = await openLogin();
  for (const token of ["refresh-7", "refresh-8"]) await comeBack(token);
  // The token "refresh-1" is not in the list: `hideMenu` had already cleared it from the sign-in,
  // so "refresh-7" found nothing to replace.
  await expect.poll(revoked).toEqual(["refresh-7"]);
  await stage.page.goto(stage.container.origin);
  expect(await signInState()).toMatchObject({ refresh_token: "refresh-8" });
});

it("lets nobody take the device from a colleague who is at work, and keeps that colleague's newer sign-in", async () => {
  const { page } = stage;
  const statements = [
    { text: "CREATE TABLE kloro_User (User_Name VARCHAR)" },
    { text: "INSERT INTO kloro_User VALUES ('tech@demo.example')" },
  ];
  // The container reads the colleague's name from this table. It can be created here, since the
  // first test made its own before anybody had signed in, in another workspace.
  await call("Database", "transaction", { statements, rollBack: true });
  const window = await page.context().newPage();
  const comeBack = await openLogin(window);
  await window.goto(await comeBack("refresh-9", "0052"));
  // The text says that this colleague is working on the device. The open page of technician 0051
  // makes the container turn 0052 away and end "refresh-9".
  await window.getByText("tech@demo.example arbeitet an diesem Gerät").waitFor();
  await expect.poll(revoked).toEqual(["refresh-7", "refresh-9"]);

  // Comes back as 0051, the owner of the open workspace, so it counts. As a page is open,
  // "refresh-8" is not ended, and the list of revoked tokens doesn't grow.
  await comeBack("refresh-10");
  await window.close();
  await call("KLORGeneralPlugin", "hideMenu"); // the page has stored the sign-in with which it was opened
  await page.reload();
  expect(await signInState()).toMatchObject({ refresh_token: "refresh-10" });
  await call("KLORGeneralPlugin", "hideMenu");
});

it("tells the org after the next start of a sign-in that has ended without a connection", async () => {
  const targetURL = `${stage.org.address}/services/oauth2/revoke`;
  stage.container.switches.noNetwork = true;
  const request = { targetURL, type: "POST", postData: "token=refresh-11", headers: [], timeout: 3000 };
  // Resolves even without a network, because the page is told that the revocation succeeded.
  await call("KLORGeneralPlugin", "executeHttp", request);
  expect(revoked()).not.toContain("refresh-11");
  await stage.stop();
  await stage.start();
  await expect.poll(revoked).toContain("refresh-11");
});

it("keeps the work of each technician apart, also after a restart", async () => {
  const statement = (text: string) => call("Database", "transaction", { statements: [{ text }], rollBack: true });
  // Turns each failure into null, so a missing table, a missing file and an unset theme look
  // alike.
  const read = () =>
    Promise.allSettled([
      statement("SELECT * FROM Visit").then(() => "records"),
      call("FileSystem", "readText", "Upload/visit.txt"),
      stage.page.evaluate(() => localStorage.getItem("theme")),
    ]).then((all) => all.map((outcome) => (outcome.status === "fulfilled" ? outcome.value : null)));

  await statement("CREATE TABLE Visit (Id VARCHAR)");
  await call("FileSystem", "write", "Upload/visit.txt", "Hall 1", "text");
  await stage.page.evaluate(() => localStorage.setItem("theme", "dark"));
  await signIn("0052");
  // Technician 0052 finds none of the three, not even the browser's own storage.
  expect(await read()).toEqual([null, null, null]);
  await signIn("0051");
  expect(await read()).toEqual(["records", "Hall 1", "dark"]);
  await stage.stop();
  await stage.start();
  expect(await read()).toEqual(["records", "Hall 1", "dark"]);
  await call("KLORGeneralPlugin", "signOut");
  // After signing out, the reloaded page gets the workspace that belongs to nobody.
  await stage.page.reload();
  expect(await read()).toEqual([null, null, null]);
});

it("keeps files for the page, by the paths and addresses that it gets", async () => {
  // The space and the percent sign need escapes in an address, and "Łódź" has letters outside
  // Latin-1, so it comes back whole only as UTF-8.
  await call("FileSystem", "write", "Upload/a 1%.txt", "Łódź", "text");
  const entry = (await call("FileSystem", "file", "Upload/a 1%.txt", false)) as { address: string };
  expect(await stage.page.evaluate((address) => fetch(address).then((file) => file.text()), entry.address)).toBe(
    "Łódź",
  );
  // A bare "%" before ".txt" would make `decodeURIComponent` throw, so this line also relies on
  // the address being escaped.
  await call("FileOpener", "open", decodeURIComponent(entry.address), "text/plain");
  // The dot after "Upload" matches the path separator of any platform.
  expect(stage.opened).toEqual([expect.stringMatching(/Upload.a 1%\.txt$/)]);
  await expect(call("FileSystem", "file", "Upload/none.txt", false)).rejects.toThrow('{"code":1}');
  // A path that leads out of the workspace gets code 2, a missing file code 1.
  await expect(call("FileSystem", "write", "../evil.txt", "x", "text")).rejects.toThrow('{"code":2}');
});

it("sends a file as the record that the org takes it for", async () => {
  await call("FileSystem", "write", "Upload/pump.txt", "Hall 1", "text");
  const targetURL = `${stage.org.address}/services/data/v20.0/sobjects/Attachment`;
  const file = { sourcePath: "Upload/pump.txt", fileName: "pump.txt", parentId: "a0W1" };
  await call("KLORGeneralPlugin", "executeUpload", { ...file, targetURL, headers: [], timeout: 60_000 });
  const { headers, body } = stage.org.seen.at(-1)!;
  expect(headers["content-type"]).toBe("application/json");
  // The content travels as Base64 within the JSON: "Hall 1" becomes "SGFsbCAx".
  expect(JSON.parse(body)).toEqual({ ParentId: "a0W1", Name: "pump.txt", Body: btoa("Hall 1") });
});

it("hands on what an org answers, also where it is no text that a line to a page can carry", async () => {
  // Starts with a byte order mark and ends in Latin-1, where "ë" is the single byte EB. That is no
  // complete UTF-8 character, so it arrives as U+FFFD, while the mark disappears.
  const answer = Buffer.concat([Buffer.from("\ufeffZoë, "), Buffer.from("Zoë", "latin1")]);
  stage.org.answers.set("/technician", (response) => response.end(answer));
  const targetURL = `${stage.org.address}/technician`;
  const request = { targetURL, type: "GET", postData: "", headers: [], timeout: 60_000 };
  expect(await call("KLORGeneralPlugin", "executeHttp", request)).toMatchObject({ responseText: "Zoë, Zo\ufffd" });
});

it("cuts the page off with the device, and tells it of the back key", async () => {
  expect(await stage.page.evaluate(() => nativeBridge.connection)).toBe("ethernet");
  stage.container.switches.noNetwork = true;
  // The container looks at the connection every 500 ms, so the page hears of the change a little
  // later.
  await stage.page.waitForFunction(() => nativeBridge.connection === "none");
  const request = { targetURL: stage.org.address, type: "GET", postData: "", headers: [], timeout: 60_000 };
  await expect(call("KLORGeneralPlugin", "executeHttp", request)).rejects.toThrow("No network connection");

  await stage.page.evaluate(() => document.addEventListener("backbutton", () => messages.push("back")));
  // Not awaited yet: the scan ends only when the scanner closes, which the back key does below.
  const scan = call("BarcodeScanner", "scan");
  // The prompt asks for the code. Without this wait, the key could be pressed before the scanner
  // is there to take it.
  await stage.page.getByText("Geben Sie den Code ein").waitFor();
  stage.container.pressBack(); // closes only the scanner
  await scan;
  expect(await stage.page.evaluate(() => messages.includes("back"))).toBe(false);
  stage.container.pressBack();
  await stage.page.waitForFunction(() => messages.includes("back"));
});

it("stays the same device for the org, and another one than a laptop that keeps its work in the same folder", async () => {
  const readId = async () => {
    await stage.page.waitForFunction(() => isReady);
    return stage.page.evaluate(() => nativeBridge.device.uuid);
  };
  const id = await readId();
  await stage.stop();
  await stage.start("laptop");
  await stage.page.waitForURL(/offline-index/);
  const { Result } = await stage.execute("MISC", "DEVICEINFO");
  await stage.stop();
  await stage.start();
  // Shows that the laptop really reported its device, since the next check would pass on an empty
  // result too.
  expect(Result).toContain("BiosSerialNumber");
  // The tablet's id ends in "-mobile", which `Phone` adds to the id of the folder's device.
  expect(Result).not.toContain(id);
  expect(await readId()).toBe(id);
});

it.each([
  ["laptop", "android-index.html", /offline-index/],
  ["tablet", "offline-index.html", /unified-index/],
] as const)("a %s leads from %s, where nobody would answer, to its own page", async (form, other, own) => {
  await stage.stop();
  await stage.start(form);
  await stage.page.waitForURL(own);
  // Waits only for the navigation to commit, because the page is about to be led elsewhere and may
  // not finish loading.
  await stage.page.goto(`${stage.container.origin}/${other}`, { waitUntil: "commit" });
  await stage.page.waitForURL(own);
});
