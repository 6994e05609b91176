// takes a minute or more
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { json, type ScriptedOrg } from "#container/testing/scripted-org";
import { startOrg } from "#org/org";
import { openBrowser } from "./browser.ts";
import { Device, openOrg, type Requests, SERVICE } from "./device.ts";

/** Ways in which a network can keep the technician from the org. */
const BAD_NETWORKS: { name: string; answer: Parameters<ScriptedOrg["answers"]["set"]>[1] }[] = [
  { name: "no answer", answer: (response) => response.destroy() },
  { name: "the log-in page of a foreign network", answer: (response) => response.end("<html>Café") },
  { name: "a proxy that lets nothing through", answer: (response) => response.writeHead(403).end("<html>Blocked") },
  { name: "an org in trouble", answer: (response) => response.writeHead(503).end('{"error":"unavailable"}') },
];

/** Ways in which the login server itself keeps the technician waiting. */
const PASSING_REFUSALS: typeof BAD_NETWORKS = [
  {
    name: "an org that is closed at night",
    answer: json(400, { error: "invalid_grant", error_description: "invalid login hours" }),
  },
  {
    name: "an org that still works on an earlier request",
    answer: json(400, { error: "invalid_grant", error_description: "token request is already being processed" }),
  },
  { name: "an org that is asked too often", answer: json(400, { error: "rate_limit_exceeded" }) },
];

/**
 * Both the address that `askOrg` uses by default and the key under which tests script the org's
 * answer to it.
 */
const QUERY = "/services/data/v35.0/query";

/**
 * `org` and `device` are set anew before each test that uses the scripted org. The first test
 * makes a device for a real org instead. The helpers below work on whichever device was set last.
 */
let browser: Browser;
let org: ScriptedOrg;
let device: Device;

beforeAll(async () => {
  browser = await openBrowser();
});

afterAll(() => browser.close());

/** Sends a request as the application does, and returns the status. */
function askOrg(uri = `${QUERY}?q=SELECT+Id+FROM+Account`, method = "GET"): Promise<number | undefined> {
  // Resolves with the status, and rejects if the request fails inside the page. Tests rely on that
  // to see a refused session.
  return device.page.evaluate(
    async ([uri, method]) => {
      const { Facade } = KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice") as unknown as Requests;
      return (await Facade.createHTTPRequest().execute({ uri, method })).status;
    },
    [uri, method] as const,
  );
}

/** Has the device lose the first requests about something. If it loses all of them, the clock runs fast. */
function loseQuestions(page: Page, questions: number, about = "FileSystem"): Promise<unknown> {
  const toLose = { questions, about };
  // Runs before the scripts of the page, and again after a reload, when the count of lost
  // questions starts from zero.
  return page.addInitScript(({ questions, about }) => {
    const wait = setTimeout;
    // One lost question leaves the clock alone. With more, delays are divided by 20, so a wait of
    // 10 seconds takes half a second.
    const pace = questions === 1 ? 1 : 20;
    globalThis.setTimeout = ((work: () => void, delay = 0) => wait(work, delay / pace)) as typeof setTimeout;
    let bridge: typeof nativeBridge;
    let lost = 0;
    // The bridge doesn't exist yet when this runs. The setter catches the moment when it is
    // assigned and wraps its `call` before the page can use it.
    Object.defineProperty(globalThis, "nativeBridge", {
      get: () => bridge,
      set: (whole: typeof nativeBridge) => {
        const { call } = whole;
        whole.call = (...question) => {
          // Questions about other things pass and aren't counted. With `questions` at 1, the first
          // match finds the count at 0 and is lost; the second finds it at 1 and goes through. A
          // loss leaves a mark on the page that a test can wait for.
          if (!JSON.stringify(question).includes(about) || lost++ >= questions) call(...question);
          else document.documentElement.dataset["lost"] = about;
        };
        bridge = whole;
      },
    });
  }, toLose);
}

async function signIn(): Promise<void> {
  await device.tapSignIn();
  await device.waitUntilRunning();
}

/** Signs in anew on a device that still has a sign-in, whether or not the org has refused that one in time. */
async function openLoginPage(): Promise<void> {
  // Lets the usual start page come up before leaving it for the sign-in.
  await device.page.waitForURL(/index/);
  await device.page.goto(`${device.container.origin}/sign-in`);
}

describe.each(["tablet", "phone"] as const)("on a %s", (form) => {
  it("the technician signs in on the org's own page, and out again", async () => {
    const realOrg = await startOrg();
    device = new Device(browser, form, realOrg.address);
    await device.start();
    await device.page.setViewportSize({ width: 640, height: 360 }); // a small phone in landscape
    await device.signIn();
    expect(await askOrg()).toBe(200);
    expect(await askOrg(`${SERVICE}/getKLORVersion`, "POST")).toBe(200); // without data

    // After signing out, the login page has to ask for the password again instead of letting the
    // last person in.
    await device.signOut();
    await device.tapSignIn();
    await device.page.getByLabel("Password").waitFor();
    // This test lies outside the group below, whose hooks clean up, so it throws away its own
    // device and org.
    await device.throwAway();
    await realOrg.stop();
  });

  describe("whatever lies on the way to the org:", () => {
    // The scripted org answers by path: a test puts a handler into `answers` to change what one
    // address says, and deletes it to get the usual answer back.
    beforeEach(async () => {
      org = await openOrg();
      device = new Device(browser, form, org.address);
      await device.start();
    });

    afterEach(async () => {
      await device.throwAway();
      org.stop();
    });

    it("an expired token is renewed in the middle of a request, also of one that is refused late", async () => {
      await signIn();
      // The device keeps its token, but the org no longer accepts it, as if it had expired.
      org.accessTokens.clear();
      const refuseLate = new Promise<() => void>((resolve) => {
        // The handler removes itself, so it holds back one query and later ones get the usual
        // answer. The promise resolves with the function that sends the refusal.
        org.answers.set(QUERY, (...exchange) => {
          org.answers.delete(QUERY);
          resolve(() => json(401, [{ errorCode: "SESSION_EXPIRED" }])(...exchange));
        });
      });
      const slow = askOrg();
      const refuse = await refuseLate;
      // This second request is refused and renews the token while the first is still waiting.
      expect(await askOrg()).toBe(200);
      // The refusal of the first request arrives when a new token is already there. The request
      // has to be repeated with that one, not fail because of the old.
      refuse();
      expect(await slow).toBe(200);
      expect(org.seen.map(({ body }) => new URLSearchParams(body).get("refresh_token"))).toContain("refresh-1");

      await device.stop();
      await device.start(); // it now uses another refresh token, since the org accepts each only once
      await device.waitUntilRunning();
      expect(await askOrg()).toBe(200);
    });

    const OLD_ADDRESS = ["refuses", "leads there"];
    it.each(OLD_ADDRESS)("the session follows the org, whose old address %s", async (answers) => {
      await signIn();
      const moved = await openOrg();
      // Either the old address refuses the token, so that the renewal names the new address, or it
      // redirects the request itself. In both cases the old org gives no good answer, so a 200 has
      // to come from the new one.
      if (answers === "refuses") org.accessTokens.clear();
      else org.answers.set(QUERY, (response) => response.writeHead(302, { Location: moved.address + QUERY }).end());
      org.answers.set(
        "/services/oauth2/token",
        json(200, { access_token: "access-1", instance_url: moved.address, id: org.identity }),
      );
      expect(await askOrg()).toBe(200);
      moved.stop();
    });

    it("the login server may lead to the org for who has signed in", async () => {
      const own = await openOrg();
      // The path comes from the second org but is scripted at the first, whose identity address
      // the token answer names. That works as long as both use the same path.
      const { pathname } = new URL(own.identity);
      org.answers.set(pathname, (response) => response.writeHead(302, { Location: own.identity }).end());
      const tokens = { access_token: "access-1", refresh_token: "refresh-1", instance_url: own.address };
      org.answers.set("/services/oauth2/token", json(200, { ...tokens, id: org.identity }));
      await signIn();

      // The org now takes another token than the device has, so the renewal has to go back to the
      // login server and its result has to be used at the technician's own org.
      own.accessTokens = new Set(["access-2"]);
      org.answers.set("/services/oauth2/token", json(200, { ...tokens, access_token: "access-2", id: org.identity }));
      expect(await askOrg()).toBe(200);
      own.stop();
    });

    it.each([...BAD_NETWORKS, ...PASSING_REFUSALS])(
      "$name never ends a session, neither at work nor at the next start",
      async ({ answer }) => {
        await signIn();
        org.accessTokens.clear();
        org.answers.set("/services/oauth2/token", answer);
        // The renewal fails, and the request has to fail with it, but the device must keep the
        // sign-in for later.
        await expect(askOrg()).rejects.toThrow("INVALID_SESSION_ID");

        await device.stop();
        await device.start();
        // The device starts although the login server still gives the same bad answer.
        await device.waitUntilRunning();
        org.answers.delete("/services/oauth2/token");
        // With the usual answer back, the kept refresh token is enough, and nobody had to sign in
        // again.
        expect(await askOrg()).toBe(200);
      },
    );

    it.each(BAD_NETWORKS)("$name before a session is told, and the sign-in goes on from there", async ({ answer }) => {
      // The trouble comes twice, at the two places where a sign-in talks to the org: first when it
      // asks for tokens, then when it asks for the version.
      org.answers.set("/services/oauth2/token", answer);
      await device.tapSignIn();
      await device.waitForAlert(/login server does not answer/);
      org.answers.delete("/services/oauth2/token");

      org.answers.set(`${SERVICE}/getKLORVersion`, answer);
      await device.tapSignIn();
      await device.waitForAlert(/check the connection and sign in again|try again later/);
      // The lowest version that is let in: a test further down has 14.19999 refused.
      org.answers.set(`${SERVICE}/getKLORVersion`, json(200, [{ value: "14.20000" }]));
      await signIn();
    });

    it("an org that has no time for a newcomer loses no sign-in, and keeps nobody out who has worked here before", async () => {
      const version = `${SERVICE}/getKLORVersion`;
      // Kept to be put back later, because deleting the handler would take away the usual answer
      // for this address too.
      const usual = org.answers.get(version)!;
      const busy = json(403, [{ errorCode: "REQUEST_LIMIT_EXCEEDED", message: "TotalRequests Limit exceeded." }]);
      org.answers.set(version, busy);
      await device.tapSignIn();
      await device.waitForAlert(/busy/);
      org.answers.set(version, usual);
      // No tap on "Sign in" follows: the tokens from the attempt before must have been kept.
      await device.page.reload();
      await device.waitUntilRunning();

      await device.stop();
      org.answers.set(version, busy);
      org.answers.set("/services/oauth2/token", (response, request) => {
        const tokens = { access_token: "access-1", refresh_token: "refresh-9", instance_url: org.address };
        // Renewals and new sign-ins use the same address, and the grant type in the body tells
        // them apart. Here the old sign-in is refused, while a new one gets "refresh-9".
        const isRenewal = request.body.includes("grant_type=refresh_token");
        const answer = isRenewal ? json(400, { error: "invalid_grant" }) : json(200, { ...tokens, id: org.identity });
        answer(response, request);
      });
      await device.start();
      await openLoginPage();
      await device.waitUntilRunning();
      await expect.poll(() => org.seen.map(({ body }) => body)).toContain("token=refresh-1"); // the new sign-in replaces it
    });

    it("a session that the org has ended is no riddle, neither at work nor at the next start", async () => {
      const token = "/services/oauth2/token";
      // Both are needed: without access tokens the next request is refused, and the bare
      // "invalid_grant" then refuses the renewal. The same error with a description such as
      // "invalid login hours" doesn't end a session.
      const end = () => {
        org.accessTokens.clear();
        org.answers.set(token, json(400, { error: "invalid_grant" }));
      };
      await signIn();
      end();
      void askOrg().catch(() => undefined); // the page goes away while this runs
      await device.waitForAlert(/ended your session/);

      // Brings the org back to its usual state, so that the second half starts from a good session
      // and ends it while the device is off.
      org.answers.delete(token);
      org.accessTokens.add("access-1");
      await signIn();
      await device.stop();
      end();
      await device.start();
      await device.waitForAlert(/ended your session/);
    });

    it("a sign-in that no longer holds begins anew on the login page", async () => {
      // The sign-in itself succeeds, but the org refuses the token that it has just brought.
      org.accessTokens.clear();
      await device.tapSignIn();
      await device.waitForAlert(/sign in again/);
      org.accessTokens.add("access-1");
      await signIn();
    });

    it.each([
      { service: "MetaSyncRequest", answer: { errors: [{ errorTitle: "No seat left" }] }, reason: /^No seat left$/ },
      { service: "MetaSyncRequest", answer: { values: [] }, reason: /not associated with any active/ },
      { service: "getKLORVersion", answer: [{ value: "14.19999" }], reason: /version or above\n\n.*14\.20000$/ },
    ])("a technician whom the server won't have is told: $reason", async ({ service, answer, reason }) => {
      // Listens before the tap, so that the dialog can't be missed, and is awaited after it.
      const told = device.page.waitForEvent("dialog");
      org.answers.set(`${SERVICE}/${service}`, json(200, answer));
      await device.tapSignIn();
      const dialog = await told;
      expect(dialog.message()).toMatch(reason);
      // An open dialog holds up the page, so the button can appear only after this.
      await dialog.accept();
      await device.page.getByRole("button", { name: "Sign in" }).waitFor();
      expect(org.seen.map(({ body }) => body)).toContain("token=refresh-1"); // the org keeps no sign-in that nobody uses
    });

    it("a login server that takes its time keeps nobody from their work, and its answer still counts", async () => {
      await signIn();
      await device.stop();
      let answerAtLast = () => {};
      // Keeps the request open without an answer. If the device asks again, the newest request is
      // the one that is answered.
      org.answers.set("/services/oauth2/token", (...exchange) => {
        answerAtLast = () => json(200, { access_token: "access-2", refresh_token: "refresh-2" })(...exchange);
      });
      await device.start();
      await device.waitForAlert(/Connecting/);
      const begun = Date.now();
      await device.waitUntilRunning();
      // far less than the 30 seconds that the login server may take, even on a busy machine
      expect(Date.now() - begun).toBeLessThan(20_000);
      // The org still accepts the old token, so work goes on while the renewal is pending.
      expect(await askOrg()).toBe(200);

      org.accessTokens.clear();
      org.accessTokens.add("access-2");
      // Not awaited yet: the org now takes "access-2" alone, which the device gets with the late
      // answer on the next line.
      const asked = askOrg();
      answerAtLast(); // the org no longer accepts "refresh-1"
      expect(await asked).toBe(200);
    });

    it("new tokens that arrive after their page has closed are for the next page", async () => {
      await signIn();
      await device.stop();
      org.accessTokens = new Set(["access-2"]);
      const asked = new Promise<() => void>((resolve) => {
        org.answers.set("/services/oauth2/token", (...exchange) => {
          // One renewal is held back, and later ones are refused. The request at the end can
          // therefore succeed only with the tokens from the answer that was held back.
          org.answers.set("/services/oauth2/token", json(400, { error: "invalid_grant" }));
          resolve(() => json(200, { access_token: "access-2", refresh_token: "refresh-2" })(...exchange));
        });
      });
      await device.start();
      const answer = await asked;
      await device.page.reload();
      // The page that asked is gone by now. The new page has to get these tokens, since asking
      // once more with the old ones would be refused.
      answer();
      await device.waitUntilRunning();
      expect(await askOrg()).toBe(200);
    });

    it("a log-in page of a foreign network that arrives after its page has closed is for nobody", async () => {
      const asked = new Promise<() => void>((resolve) => {
        org.answers.set("/services/oauth2/token", (response, { method }) => {
          // Waits for the request for tokens itself, which is a POST, and leaves it open until the
          // page has been reloaded.
          if (method === "POST") resolve(() => response.end("<html>Café"));
        });
      });
      await device.tapSignIn();
      const answer = await asked;
      await device.page.reload();
      answer();
      // The foreign page must leave no trace: with the usual answer back, a plain sign-in has to
      // work.
      org.answers.delete("/services/oauth2/token");
      await signIn();
    });

    it("a reload while the org still checks who has signed in costs no second login", async () => {
      const { pathname } = new URL(org.identity);
      const asked = new Promise<void>((resolve) => {
        // Gives no response at all, so the check of who has signed in is still under way when the
        // page reloads.
        org.answers.set(pathname, () => resolve());
      });
      await device.tapSignIn();
      await asked;
      org.answers.delete(pathname);
      await device.page.reload();
      // Again without a tap on "Sign in": the reloaded page has to finish with the tokens that it
      // already had.
      await device.waitUntilRunning();
      expect(await askOrg()).toBe(200);
    });

    it.each([
      { questions: 1, offer: "Sign in" },
      { questions: 9, offer: "Try again" },
    ])("after $questions unheard questions to the device the page offers: $offer", async ({ questions, offer }) => {
      // The script that loses questions has to be in place before the page loads, so the running
      // device is stopped and started with it.
      await device.stop();
      await device.start((page) => loseQuestions(page, questions));
      await device.page.getByRole("button", { name: offer }).waitFor();
    });

    it("a full disk is told, and what to do about it", async () => {
      await device.page.getByRole("button", { name: "Sign in" }).waitFor();
      // SQLite lowers the limit no further than the present size of the database. The dropped
      // table leaves some free pages, so tables are added until one fails. After the reload there
      // is no room to make the dropped table again.
      await device.page.evaluate(`(async () => {
        await DBAL.query({ query: "PRAGMA max_page_count = 1" }); // no more than there are
        await DBAL.query({ query: "DROP TABLE kloro_User" });
        let isFull = false;
        for (let made = 0; !isFull; made++)
          await DBAL.query({ query: "CREATE TABLE Filler" + made + " (Id)" }).catch(() => (isFull = true));
      })()`);
      await device.page.reload();
      await device.waitForAlert(/no space left on this device\. Nothing is lost: make room/);
    });

    it("the device still knows its technician after another sign-in that was cut off", async () => {
      await signIn();
      await device.stop();
      const tokens = { access_token: "access-1", refresh_token: "refresh-1", instance_url: org.address };
      org.answers.set("/services/oauth2/token", (response, request) => {
        const isRenewal = request.body.includes("grant_type=refresh_token");
        const answer = isRenewal ? json(400, { error: "invalid_grant" }) : json(200, { ...tokens, id: org.identity });
        answer(response, request);
      });
      // Loses the first question that writes to the user table, so the second sign-in breaks off
      // at that point.
      await device.start((page) => loseQuestions(page, 1, "INTO kloro_User"));
      await openLoginPage();
      // The mark shows that the write was lost. Stopping earlier might cut the sign-in off at some
      // other step.
      await device.page.locator("[data-lost]").waitFor({ state: "attached" });
      await device.stop();
      org.answers.delete("/services/oauth2/token");
      await device.start();
      await device.waitUntilRunning();
      // The cut-off sign-in must not have removed the user who was stored before it.
      expect(await device.page.evaluate("OAUTH.getUserInfo()")).toHaveProperty("SFUserId");
    });

    it("signing out ends every session at the org, also without a word from it", async () => {
      await signIn();
      // The request to revoke the token gets no answer, and signing out must not wait for one
      // without end.
      org.answers.set("/services/oauth2/revoke", () => {});
      const told: string[] = [];
      // Collects what the page says and dismisses it, so that a dialog can't block the page. The
      // list has to stay empty.
      device.page.on("dialog", (dialog) => {
        told.push(dialog.message());
        void dialog.dismiss();
      });
      const begun = Date.now();
      await device.signOut();
      // From here on the org refuses the old session too. A request that is still made must not
      // bring up the notice about an ended session, since the technician chose to leave.
      org.accessTokens.clear();
      org.answers.set("/services/oauth2/token", json(400, { error: "invalid_grant" }));
      void askOrg().catch(() => undefined); // the page goes away while this runs
      await device.page.getByRole("button", { name: "Sign in" }).waitFor();
      expect(Date.now() - begun).toBeLessThan(20_000); // even on a busy machine
      expect(told).toEqual([]);
      expect(org.seen.map(({ body }) => new URLSearchParams(body).get("token"))).toContain("refresh-1");
      // Signing out has to outlast a restart: the device must not come back with the old session.
      await device.stop();
      await device.start();
      await device.page.getByRole("button", { name: "Sign in" }).waitFor();
    });
  });
});
