/*
 * Runs the real tablet application and its root container in a browser, with a stub engine and a
 * stub screen that write what happens to them into a shared log. Launching an app pushes a state;
 * the application answers it by creating the console app and its view, after which the engine runs
 * and the screen gets ready. Much of this is asynchronous, so the tests wait for log entries or
 * for the shown order before they go on. One application serves all tests: the history and the log
 * are cleared before each, but start parameters and the data that screens wait for carry over.
 */
import "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { beforeAll, beforeEach, expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import "#lib/framework";
import { AbstractApplication, Event } from "#lib/api";
import { InterfaceDefinition, Module } from "#lib/core";
import { Deferred, KLOR } from "#lib/utils";
import {
  AbstractDeliveryEngine,
  type Callback,
  type EngineOptions,
} from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { Synchronizer } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import { type ConcreteConsoleApp, type RestoreData, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { prepareWidgets } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { define } from "#toolkit/toolkit";
import core from "../../com.tarvonel.client.dpxconsole/manifest/module.json";
import widgets from "../../com.tarvonel.client.ui.components.modern/manifest/module.json";
import shell from "../manifest/module.json";
import { DPXConsoleRootContainer } from "./api.ts";
import { Application } from "./impl/application.ts";
import "./module.ts";

/** The events so far, in order. */
const log: string[] = [];

/** Becomes ready with a delay, like every engine that reads the database, and fails on demand. */
class Engine extends AbstractDeliveryEngine {
  override async initAsync({ handler, context }: Callback): Promise<void> {
    await new Promise((done) => setTimeout(done, 5));
    handler.call(context);
  }

  override async run({ order, onReady }: EngineOptions = {}): Promise<void> {
    // Logged before the failure, so a broken run leaves an entry as well.
    log.push(`run ${order}`);
    if (order === "broken") throw new Error("The record can't be read");
    onReady?.handler.call(onReady.context);
  }

  override destroy(): void {
    log.push("end");
  }
}

/** The data that screens wait for. */
let data: PromiseLike<unknown> | undefined;

class Screen extends View {
  override async ready(): Promise<void> {
    // Means that reading has begun, not that it has succeeded: the entry comes before the wait and
    // before the failure of "unreadable".
    log.push(`ready ${this.getOption("order")}`);
    // Undefined lets the screen go on at once. The test of the covered view puts a Deferred here,
    // which stays for the later tests, already resolved.
    await data;
    if (this.getOption("order") === "unreadable") throw new Error("The record isn't there");
  }

  override onShow(): void {
    log.push(`show ${this.getOption("order")}`);
  }

  override restore({ data }: Partial<RestoreData> = {}): void {
    log.push(`restore ${data}`);
  }
}

/** Shows the screen of a started console, without a container. */
class Console extends Application {
  /**
   * Only the type is declared again, for the tests to reach it. Without `declare`, a field could
   * be created here that overwrites what the base constructor has set.
   */
  declare readonly apps: Application["apps"];
  root?: DPXConsoleRootContainer;

  override getRoot<Root = DPXConsoleRootContainer>(): Root | undefined {
    return this.root as Root | undefined;
  }

  /**
   * Has just this one method; a test that leads to another call on the synchronizer needs it added
   * here.
   */
  override getSyncImpl() {
    return { failedErrorContinue: () => undefined } as unknown as Synchronizer;
  }
}

let app: Console;
/**
 * A function, because the service is registered only in beforeAll, after this line has run.
 */
const states = () => KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
const shown = () => app.getCurrentView()?.getOption("order");

beforeAll(() => {
  prepareWidgets();
  const client = KLOR.getClient();
  // The services have to be registered before the application is constructed, as its field
  // initializers and constructor ask the client for the state managers.
  for (const manifest of [core, widgets, shell]) {
    const module = new Module(client, manifest);
    for (const service of module.services) if (!service.id.endsWith("translation")) client.registerService(service);
  }
  define("test.Screen", "test.screen", Screen);
  KLOR.Package("test").Class("Engine", Engine);
  // Both apps share engine and screen, but only the calendar is discovered: it has a launch button
  // and stays, while a record app is destroyed with the last state that leads to it.
  for (const id of ["calendar", "record"]) {
    const type = "com.tarvonel.client.dpxconsole.consoleapp";
    const config = {
      app: { id, "class-name": "com.tarvonel.client.dpxconsole.ui.largemodern.console.ConcreteConsoleApp" },
      controller: { "class-name": "test.Engine" },
      views: [{ id: "home", "class-name": "test.Screen", "default-view": true }],
      discover: id === "calendar",
      "button-text": "Calendar",
    };
    client.registerDefinition(new InterfaceDefinition<Record<string, unknown>>(undefined as never, type, id, config));
  }
  client.addApplicationParameter("dpxconsole-runtime-start", "calendar");
  app = new Console();
  AbstractApplication.currentApp = app;
  app.root = DPXConsoleRootContainer.create({ console: app });
  // Needs the root to be assigned already: launch buttons are added through an optional call on
  // it, so without a root they would be dropped silently.
  app.apps.discover(app);
});

beforeEach(() => {
  states().reset();
  // Cleared after the reset, which can itself destroy apps and so log "end". The array is emptied
  // rather than replaced because the stubs write to this one.
  log.length = 0;
});

it("gives each launch an engine and options of its own, and ends what no state leads to any more", async () => {
  for (const order of ["first", "second"]) {
    app.launchConsoleApp("calendar", { order });
    await vi.waitFor(() => expect(log).toContain(`ready ${order}`));
  }
  expect(log.filter((entry) => /^(run|ready)/.test(entry))).toEqual([
    "run first",
    "ready first",
    "run second",
    "ready second",
  ]);
  states().back();
  app.launchConsoleApp("record", { order: "third" });
  // Checked without waiting: the engine that no state needs has to be ended by the time the launch
  // returns.
  expect(log).toContain("end");
});

it("goes back from what can't be opened, says so, and opens it when it can", async () => {
  app.launchConsoleApp("calendar", { order: "today" });
  await vi.waitFor(() => expect(log).toContain("ready today"));
  // Fails in the engine's run, before the screen has anything to read; "unreadable" further down
  // passes the engine and fails in the screen's ready. Both have to lead back to "today".
  app.launchConsoleApp("record", { order: "broken" });
  await vi.waitFor(() => expect(log).toContain("end"));
  expect(shown()).toBe("today");
  await expect.element(page.getByText("This screen could not be opened.")).toBeVisible();
  app.launchConsoleApp("record", { order: "unreadable" });
  await vi.waitFor(() => expect(log).toContain("ready unreadable"));
  await vi.waitFor(() => expect(shown()).toBe("today"));
  app.launchConsoleApp("unknown");
  app.pushState({ app: "record", view: "unknown" });
  expect(shown()).toBe("today");
  // The same app that has failed twice must still open with an order that works.
  app.launchConsoleApp("record", { order: "whole" });
  await vi.waitFor(() => expect(log).toContain("ready whole"));
});

it("offers the other apps where the start app isn't there", () => {
  const client = KLOR.getClient();
  for (const start of ["unknown", ""]) {
    states().reset();
    // Hidden by hand, so that finding it visible below proves that this round has shown it.
    app.root!.__navMenu.hide();
    client.addApplicationParameter("dpxconsole-runtime-start", start);
    app.__openFirstConsoleApp();
    expect(app.root!.__navMenu.isHidden(), start).toBe(false);
  }
  // The parameter belongs to the shared client and would otherwise change the start app for later
  // tests.
  client.addApplicationParameter("dpxconsole-runtime-start", "calendar");
});

it("opens a record once for two quick taps", () => {
  app.launchConsoleApp("calendar");
  // The handler is a new function at each launch, so two launches have to count as equal although
  // their onClose differs. Calendar is state 0, the first "one" is 1, the repeated one adds
  // nothing, and "two" is 2.
  for (const order of ["one", "one", "two"]) app.launchConsoleApp("record", { order, onClose: () => undefined });
  expect([states().getIndex(), shown()]).toEqual([2, "two"]);
});

it("lets people who can't see it hear which screen has opened, and finds the place again that they have left", async () => {
  await userEvent.keyboard("{Shift}"); // a page that nobody has used yet doesn't take the focus
  const heard = () => document.activeElement!.ariaLabel;
  app.launchConsoleApp("calendar", { order: "today" });
  // The launch gives no title, so the name comes from the app's button text.
  await expect.poll(heard).toBe("Calendar");
  const row = { xtype: "klor.button", ariaLabel: "WO-1" };
  // The button comes second, after a field that can take the focus too: going back to the first
  // field would not pass the last check.
  app.getCurrentView()!.add([{ xtype: "klor.field.text", label: "Note" }, row]);
  await userEvent.click(page.getByRole("button", { name: "WO-1" }));
  app.pushState({ app: "record", windowTitle: "Parts <i>&amp;</i> labour", subTitle: "WO-1" });
  // The markup is gone and the entity decoded, since the name is read as plain text, with the
  // subtitle after it.
  await expect.poll(heard).toBe("Parts & labour WO-1");
  expect(document.title).toBe("Parts & labour WO-1");
  states().back();
  await expect.poll(heard).toBe("WO-1");
});

it("goes back two screens for two quick taps", async () => {
  // The orders differ because equal launches in quick succession open only once.
  for (const order of ["first", "second", "third"]) app.launchConsoleApp("record", { order });
  const back = page.getByRole("button", { name: "Back" });
  await back.click();
  await vi.waitFor(() => expect(shown()).toBe("second"));
  await new Promise((pass) => setTimeout(pass, 130));
  await back.click();
  await vi.waitFor(() => expect(shown()).toBe("first"));
});

it.each([
  ["by a tap", () => page.getByRole("button", { name: "Back" }).click()],
  ["by the device's key", async () => void document.dispatchEvent(new window.Event("backbutton"))],
])(
  "takes a notice away, once it can be read, when the technician leaves its screen %s, and not when that ends by itself",
  async (_, goBack) => {
    for (const order of ["list", "order", "line"]) app.launchConsoleApp("record", { order });
    const notice = page.getByRole("status");
    KLOR.Msg.toast({ text: "Saved" });
    // Ends "line" without the technician's doing, so the notice has to outlast the change to
    // "order".
    app.getCurrentView()!.done();
    expect(shown()).toBe("order");
    await expect.element(notice).toHaveTextContent("Saved");
    await goBack();
    await vi.waitFor(() => expect(shown()).toBe("list"));
    expect(notice.query()).not.toBeNull(); // the technician may have tapped before the notice could be read
    // The limit of 3000 lies below the 5000 that a toast without a duration gets, so the notice
    // has to go because its screen was left, not because its own time is up.
    await vi.waitFor(() => expect(notice.query()).toBeNull(), 3000);
  },
);

it("keeps a view covered until it is complete, and takes its dialog away with it", async () => {
  const reading = new Deferred<void>();
  data = reading;
  app.launchConsoleApp("record", { order: "one" });
  await vi.waitFor(() => expect(log).toContain("ready one"));
  const view = app.getCurrentView()!;
  // Looks at direct children only, so that a mask deeper inside the view doesn't count.
  const isCovered = () => view.element.querySelector(":scope > .x-mask") !== null;
  expect(isCovered()).toBe(true);
  reading.resolve();
  await vi.waitFor(() => expect(isCovered()).toBe(false));
  view.blockApplication();
  // A spinner that comes and goes meanwhile must not lift the block that the view has set itself.
  app.showSpinner();
  app.hideSpinner();
  expect(isCovered()).toBe(true);
  view.unblockApplication();
  expect(isCovered()).toBe(false);

  view.showViewInDialog({ options: { order: "part" } });
  expect(document.querySelector("dialog[open]")).not.toBeNull();
  states().reset();
  expect(document.querySelector("dialog[open]")).toBeNull();
});

it("keeps what the technician does now when an earlier view finishes late", async () => {
  for (const order of ["list", "save", "typing"]) app.launchConsoleApp("record", { order });
  // The history is "list" at 0, "save" at 1 and "typing" at 2, so this is the view in the middle,
  // which is not on screen.
  const saving = states().getState(1)!;
  app.forEachConsoleApp((each) => (each as ConcreteConsoleApp).getView(saving.viewInstanceId)?.done("saved"));
  expect(shown()).toBe("typing");
  // Lands on "list" and not on "save", because the finished view's state has to be gone from the
  // history.
  states().back();
  expect(shown()).toBe("list");
});

it("shows a view before it gets what the one above has left", async () => {
  app.launchConsoleApp("calendar", { order: "list" });
  app.launchConsoleApp("record", { order: "detail" });
  await vi.waitFor(() => expect(log).toContain("ready detail"));
  // Drops the entries of the launches, so that the exact comparison below covers only what follows
  // done.
  log.length = 0;
  app.getCurrentView()!.done("saved");
  await vi.waitFor(() => expect(log).toEqual(["show list", "restore saved"]));
});

it.each([
  ["five short ones as lines", ["1", "2", "3", "4", "5"], []],
  ["more in a box", ["1", "2", "3", "4", "5", "6"], ["1 2 3 4 5 6"]],
  ["long ones, too", ["a".repeat(60), "b".repeat(61)], [`${"a".repeat(60)} ${"b".repeat(61)}`]],
])("tells a failed sync's reasons, %s, and always has a place for details", async (_, errorMessages, boxes) => {
  app.triggerEvent(new Event("SYNC_FAILED_DIALOG", app, { errorMessages, errorDetails: [] }));
  const message = page.getByRole("alertdialog");
  await expect.element(message).toHaveTextContent("Details:");
  // Joins the lines with single spaces, so the test doesn't depend on how many line breaks
  // separate the reasons.
  const texts = [...message.element().querySelectorAll("textarea")].map(({ value }) =>
    value.trim().split(/\n+/).join(" "),
  );
  // The last, empty box is the one for details, as errorDetails is empty. Five short reasons thus
  // give [""], and six give ["1 2 3 4 5 6", ""].
  expect(texts).toEqual([...boxes, ""]);
  await userEvent.keyboard("{Shift}"); // a technician takes longer: two quick taps would count as one
  await page.getByRole("button", { name: "OK" }).click();
  await expect.poll(() => app.checkForMessageId("syncFailedDialog")).toBe(false); // until then the next one counts as told
});
