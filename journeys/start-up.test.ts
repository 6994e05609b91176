/*
 * Runs the client's bootstrap in a real browser, once for each way of starting it, and judges by
 * the console lines, the recorded events and the notice on the page. A test first registers routes
 * that delay, replace or spoil files, then calls start(), which serves a small host page and its
 * configuration and navigates there. That order matters, because a route catches only requests
 * made after it is registered. The browser and the served folder last for the whole run, while
 * page and log are new for each test.
 */
import type { Browser, Page, Route } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { LoadVersion } from "#lib/core";
import { openBrowser, type ServedFolder, serveFolder } from "./browser.ts";
import { WEB } from "./device.ts";

const MODULES = ["app", "runtime", "mvc", "data", "sal"].map((name) => `com.tarvonel.client.${name}`);

/** Contains comments, as people write them in such files. */
const CONFIGURATION = `{
  "title": "Start-up",
  "modules": ${JSON.stringify(MODULES.map((id) => ({ id, codebase: "modules" })))}, /* in no order that matters */
  "app-config": {"application-id": "application", /* the small one */ "enable-cache": true,}
}`;

let browser: Browser;
let web: ServedFolder;
let page: Page;
let log: string[];

beforeAll(async () => {
  browser = await openBrowser();
  web = await serveFolder(WEB);
});

afterAll(async () => {
  await browser.close();
  web.close();
});

beforeEach(async () => {
  // A new page has no routes from the test before, so a spoiled manifest can't leak into the next
  // start.
  page = await browser.newPage();
  log = [];
  // Listening begins before the navigation, so the first lines of the loader are in the log too.
  // The handler looks up log when a message comes and so fills the list of the current test.
  page.on("console", (message) => log.push(message.text()));
});

afterEach(() => page.close());

/** Opens a page that runs the configuration and notes the client's events in `events`. */
async function start(loadVersion: LoadVersion, configuration = CONFIGURATION): Promise<void> {
  // The first script is a classic one, where assigning events without a declaration makes a
  // global; the module script and page.evaluate("events") both reach it. A module script runs
  // after the page is parsed, so KLOR exists by then. Both listeners are bound before run(), or an
  // early READY could be missed.
  const body = `<!doctype html><title>Start-up</title><body>
    <script>__KLOR_LOAD_VERSION__ = "${loadVersion}"; events = []</script>
    <script src="com.tarvonel.client.lib/src/bootstrap.js"></script>
    <script type="module">
      const client = KLOR.getClient();
      for (const type of ["READY", "APPLICATION_CREATED"]) client.bind(type, () => events.push(type));
      client.run({ configType: "remote", data: "start.json", loadVersion: __KLOR_LOAD_VERSION__ });
    </script>`;
  await page.route("**/start.html", (route) => route.fulfill({ contentType: "text/html", body }));
  // The page asks for start.json relative to its own address; neither it nor start.html has to
  // exist in the folder.
  await page.route("**/start.json", (route) => route.fulfill({ contentType: "application/json", body: configuration }));
  await page.goto(`${web.address}start.html`);
}

/** Waits until that many modules are loaded. */
async function loaded(count: number): Promise<void> {
  // The number must match exactly: one line too many fails as well as one too few. The check is
  // repeated for up to 30 seconds and then throws its last error.
  await vi.waitFor(() => expect(log.filter((line) => line.includes("Loaded Module"))).toHaveLength(count), 30_000);
}

/** Makes the answers arrive in the given order. */
async function inOrder(ids: string[]): Promise<void> {
  await page.route("**/manifest/module.json", async (route: Route) => {
    // The third part from the end of ".../com.tarvonel.client.sal/manifest/module.json" is the
    // module's id. In the "micro" row sal stands at index 2, so its manifest is held back until
    // two modules have been logged as loaded. The first id waits for none. An id that isn't in the
    // list gives -1, a length no log can have, so its request would never be continued.
    await loaded(ids.indexOf(route.request().url().split("/").at(-3)!));
    await route.continue();
  });
}

describe("a page", () => {
  it.each<[LoadVersion, string[]]>([
    ["debug", MODULES],
    ["min", MODULES.toReversed()],
    ["micro", [...MODULES.slice(2), ...MODULES.slice(0, 2)]],
  ])(
    'starts its application under the load version "%s", in whatever order the manifests arrive',
    async (version, order) => {
      // The delays must be in place before the page asks for its first manifest.
      await inOrder(order);
      await start(version);
      await page.waitForFunction("events.includes('APPLICATION_CREATED')");
      expect(await page.evaluate("events")).toEqual(["READY", "APPLICATION_CREATED"]);
      // The last word of a "Loaded Module" line is the id, so this compares the order of loading
      // with the order of arrival.
      expect(log.filter((line) => line.includes("Loaded Module")).map((line) => line.split(" ").at(-1))).toEqual(order);
      expect(
        await page.evaluate("KLOR.getCurrentApplication() instanceof com.tarvonel.client.lib.api.AbstractApplication"),
      ).toBe(true);
    },
  );
});

it("a page brings the application's icon for the browser's tab, a home screen and the start from there", async () => {
  await start("debug");
  const shown = await page.evaluate(() => {
    const links = document.querySelectorAll<HTMLLinkElement>("link[rel*=icon], link[rel=apple-touch-startup-image]");
    return Promise.all(
      [...links].map(async ({ rel, href }) => {
        // decode() rejects when the picture can't be fetched or read, which fails the whole
        // evaluation. A link with a wrong address therefore can't pass by its rel alone.
        const picture = Object.assign(new Image(), { src: href });
        await picture.decode();
        return rel;
      }),
    );
  });
  expect(shown).toEqual(["icon", "apple-touch-icon", "apple-touch-startup-image"]);
});

it("a module may bring scripts that are written for a page without modules", async () => {
  const id = "com.acme.stock";
  const lists = { depends: [], declares: [], defines: [], services: [] };
  const manifest = { id, "module-activator": `${id}.Module`, scripts: ["shelves.js", "module.js"], ...lists };
  // The first script works only as a classic, sloppy one: it assigns shelf without declaring it,
  // which throws in strict mode, and module.js finds countShelves as a global. The loop stops when
  // shelf is 3, the number expected at the end.
  const files: Record<string, string> = {
    "module.json": JSON.stringify(manifest),
    "shelves.js": "function countShelves() { for (shelf = 0; shelf < 3; shelf++); return shelf }",
    "module.js": `KLOR.Package("${id}").Class("Module", com.tarvonel.client.lib.api.ModuleActivator, {
      initialize: function () { this.getModule().shelves = countShelves() }
    })`,
  };
  // The last part of the address picks the answer, so the manifest and both scripts come from this
  // one route.
  await page.route(`**/${id}/**`, (route) =>
    route.fulfill({ contentType: "text/javascript", body: files[route.request().url().split("/").at(-1)!] }),
  );
  // The serialized list begins right after the matched text, so the new entry becomes the first
  // module. It has no codebase, unlike the others.
  await start("debug", CONFIGURATION.replace('"modules": [', `"modules": [{"id": "${id}"},`));
  await page.waitForFunction("events.includes('APPLICATION_CREATED')");
  expect(await page.evaluate(`KLOR.getClient().getModuleForId("${id}").shelves`)).toBe(3);
});

describe("a page that cannot start says why, in the log and to the person before it:", () => {
  const RUNTIME = "**/com.tarvonel.client.runtime";

  // In each row, break prepares the fault before the page opens, logged lists pieces of the log,
  // and shown is a piece of the notice. A row without a configuration gets the usual one.
  it.each<{ fault: string; break: () => Promise<unknown>; configuration?: string; logged: string[]; shown: string }>([
    {
      fault: "a manifest is missing",
      break: () => page.route(`${RUNTIME}/manifest/module.json`, (route) => route.fulfill({ status: 404 })),
      logged: [
        "MODULE-LOADER Cannot load manifest for com.tarvonel.client.runtime, XHR Status = error",
        "loadModuleManifestError: com.tarvonel.client.runtime failed to load",
      ],
      shown: "com.tarvonel.client.runtime failed to load",
    },
    {
      fault: "a unit is missing",
      break: () => page.route(`${RUNTIME}/src/module.js`, (route) => route.fulfill({ status: 404 })),
      logged: ["MODULE-LOADER Error: module.js Failed to load"],
      shown: "com.tarvonel.client.runtime: module.js Failed to load",
    },
    {
      fault: "a unit does not compile",
      break: () =>
        page.route(`${RUNTIME}/src/module.js`, (route) =>
          route.fulfill({ contentType: "text/javascript", body: "class {" }),
        ),
      logged: ["MODULE-LOADER Error: module.js Failed to compile"],
      shown: "com.tarvonel.client.runtime: module.js Failed to compile",
    },
    {
      fault: "a manifest never comes",
      // The clock must be replaced before the page loads, so that the client's timers run on it.
      // The route notes the request and never answers. Once it was asked for and the other four
      // modules are loaded, two minutes pass at once. This can't be awaited here, because the page
      // is opened only after break has returned.
      break: async () => {
        await page.clock.install();
        const asked = new Promise<void>((hear) => page.route(`${RUNTIME}/manifest/module.json`, () => hear()));
        void Promise.all([asked, loaded(MODULES.length - 1)]).then(() => page.clock.fastForward("02:00"));
      },
      logged: ["Caused by Error: com.tarvonel.client.runtime does not answer"],
      shown: "com.tarvonel.client.runtime failed to load",
    },
    {
      fault: "a definition of an undeclared id",
      break: () =>
        page.route(`${RUNTIME}/manifest/module.json`, async (route) => {
          // The real manifest is fetched and only one entry replaced, so nothing else can cause
          // the failure.
          const manifest = await (await route.fetch()).json();
          await route.fulfill({ json: { ...manifest, defines: [{ type: "nowhere", id: "lost", config: {} }] } });
        }),
      logged: [
        "Module com.tarvonel.client.runtime is trying to define an interface  <nowhere> which is not declared. Please rectify!",
        "There was an error during definitions resolution! Client cannot proceed.",
      ],
      shown: "There was an error during definitions resolution!",
    },
    {
      fault: "an activator that no unit declares",
      break: () =>
        page.route(`${RUNTIME}/manifest/module.json`, async (route) => {
          const manifest = await (await route.fetch()).json();
          await route.fulfill({ json: { ...manifest, "module-activator": "com.nowhere.Module" } });
        }),
      logged: ["Error while resolving class <com.nowhere.Module>"],
      shown: "com.tarvonel.client.runtime cannot make its activator com.nowhere.Module",
    },
    {
      fault: "a configuration that cannot be read",
      // Nothing on the way is broken here: the configuration itself has a key without quotes.
      // Comments and trailing commas are accepted, as CONFIGURATION shows, but this is not.
      break: async () => {},
      configuration: "{modules: []}",
      logged: ["The configuration start.json cannot be read"],
      shown: "The configuration start.json cannot be read",
    },
  ])("$fault", async ({ break: breakIt, configuration, logged, shown }) => {
    await breakIt();
    await start("debug", configuration);
    const notice = page.getByRole("alert");
    // innerText() waits for the notice to appear, so the log is read only after the client has
    // given up.
    expect(await notice.innerText()).toContain(shown);
    for (const line of logged) expect(log.join("\n")).toContain(line);
    // A start that failed must not have announced READY either.
    expect(await page.evaluate("events")).toEqual([]);
  });
});

it("a host without screens has records checked against rules", async () => {
  await page.goto(`${web.address}mobile-bizrules-app.html`);
  // The listener is bound before run(). The empty then() drops the event's arguments, which would
  // otherwise have to be carried from the page to the test.
  await page.evaluate(`new Promise((created) => {
    KLOR.getClient().bind("APPLICATION_CREATED", created);
    KLOR.getClient().run({ configType: "local", data: appConfig, loadVersion: __KLOR_LOAD_VERSION__ });
  }).then(() => {})`);
  const bizRule = { ZAVAZ__Source_Object_Name__c: "Order", ZAVAZ__Message_Type__c: "Error" };
  const condition = { ZAVAZ__Field_Name__c: "ZAVAZ__Hours__c", ZAVAZ__Operator__c: "gt", ZAVAZ__Operand__c: "100" };
  const bizRuleDetails = [{ ...condition, ZAVAZ__Parameter_Type__c: "Value" }];
  // The hours go in as text while the field is declared a double. Compared as texts, "8" would be
  // greater than "100" and bring an error; compared as numbers, only 12345.678 does. The message
  // repeats the number without grouping or rounding.
  const verdictsOn = (hours: string) =>
    page.evaluate(
      `klorExecuteBusinessRules(${JSON.stringify({
        rules: {
          header: { rules: [{ sequence: "1", message: "{{Hours}} hours?", ruleInfo: { bizRule, bizRuleDetails } }] },
        },
        data: { ZAVAZ__Hours__c: hours },
        fields: { Order: { ZAVAZ__Hours__c: "double" } },
      })})`,
    );
  expect(await verdictsOn("12345.678")).toMatchObject({ errors: [{ message: "12345.678 hours?" }], warnings: [] });
  expect(await verdictsOn("8")).toEqual({ errors: [], warnings: [] });
});
