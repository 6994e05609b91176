/*
 * Starts a real Runtime with definitions made here, and reads the alert that a failed start puts
 * on the page. The tests share one client and what they register with it, so their order matters.
 * The second needs the applications that the first resolves, and the last adds a broken theme that
 * would make any later start fail.
 */
import { expect, it, vi } from "vitest";
import "#lib/framework";
import { AbstractApplication, type BeforeRunOptions } from "#lib/api";
import { type Manifest, Module } from "#lib/core";
import { KLOR } from "#lib/utils";
import manifest from "../../manifest/module.json" with { type: "json" };
import "../module.ts";
import { Runtime } from "./runtime.ts";

const client = KLOR.getClient();
const steps: string[] = [];

class Application extends AbstractApplication {
  override run(): void {
    steps.push("run");
  }
}
KLOR.Package("test").Class("Application", Application);

/** Takes a while to prepare, and fails only then. */
class LateApplication extends AbstractApplication {
  override beforeRun({ handler, context }: BeforeRunOptions): void {
    // By then start() has returned, so only the separate guard in #run can catch the failure of
    // run.
    setTimeout(() => handler.call(context), 10);
  }

  override async run(): Promise<void> {
    throw new Error("The database is locked");
  }
}
KLOR.Package("test").Class("LateApplication", LateApplication);

const application = [
  { id: "broken", "class-name": "test.Missing" },
  { id: "sound", "class-name": "test.Application" },
  { id: "late", "class-name": "test.LateApplication" },
];
/**
 * These replace the manifest's own definitions and contain no theme. The theme service therefore
 * calls its handler at once, and the application starts within runtime.start().
 */
const defines = [{ type: "com.tarvonel.client.runtime.application", id: "test", config: { application } }];
const module = new Module(client, { ...manifest, defines } as unknown as Manifest);
// Resolves the services only. The first test needs a start without definitions before it resolves
// those, too.
module.resolveServices();

const runtime = new Runtime(KLOR.getLoggingService().getLogger("CLIENT-RUNTIME"));
const notice = () => document.querySelector('[role="alert"]');

it("runs the application that the configuration names, or tells the person before the page why not", () => {
  const start = (id?: string) => {
    client.addApplicationParameter("application-id", id);
    runtime.start();
    // Can be read right away, because a step that throws at once is caught before runtime.start()
    // returns.
    const text = notice()?.textContent;
    // Otherwise the next start would find the notice of this one.
    notice()?.remove();
    return text;
  };
  expect(start("sound")).toContain("Cannot find an application extension!");
  module.resolveDefinitions();
  expect(start()).toContain("does not specify an application id");
  expect(start("other")).toContain("Cannot find the application other");
  expect(start("broken")).toContain("There is no class test.Missing");
  // None of the failed starts got as far as running the application.
  expect(steps).toEqual([]);

  client.getProgressMonitor().bind("LOAD_FINISHED", () => steps.push("loaded"));
  client.bind("APPLICATION_CREATED", () => steps.push("created"));
  expect(start("sound")).toBeUndefined();
  // "created" comes last, since this application doesn't delay its start: beforeRun calls #run
  // before the event is triggered.
  expect(steps).toEqual(["loaded", "run", "created"]);
  expect(KLOR.getCurrentApplication()).toBeInstanceOf(Application);
});

it("also tells when the application fails after it has prepared itself", async () => {
  client.addApplicationParameter("application-id", "late");
  runtime.start();
  await vi.waitFor(() => expect(notice()?.textContent).toContain("The database is locked"));
  notice()?.remove();
});

it("also tells when a module's theme is no theme", () => {
  // Without "theme-defs", the loop over the entries throws an error that names the property.
  const bare = { type: "com.tarvonel.client.runtime.uitheme", id: "bare", config: {} };
  new Module(client, { ...manifest, declares: [], defines: [bare] } as unknown as Manifest).resolveDefinitions();
  runtime.start();
  expect(notice()?.textContent).toContain("theme-defs");
});
