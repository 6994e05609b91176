/*
 * Runs whole syncs against a fake laptop and compares the commands that it receives. The sync
 * manager's events drive a LogTarget, which collects the log and starts the report; Laptop answers
 * each command from the variables below and notes it in done. All tests share one manager, so
 * beforeEach resets what they change.
 */
import "#lib/framework";
import { beforeAll, beforeEach, expect, it } from "vitest";
import { Event, EventDispatcher } from "#lib/api";
import { Service } from "#lib/core";
import { KLOR } from "#lib/utils";
import { AbstractClient, type Command } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { LogTarget } from "./appdata/log-target.ts";

const SERVER = "https://tools.example";
const manager = new EventDispatcher();
const logger = KLOR.getLoggingService().getLogger("SYNC");

/** The commands that the laptop has received, without those that only read something. */
let done: string[];
/** Commands that contain one of these texts fail. */
let refused: string[];
/**
 * The contents of the reports kept on the laptop, by file name.
 */
let waiting: Record<string, string>;
/**
 * What the server replies to every HTTP command.
 */
let answer: string;

class Laptop extends AbstractClient {
  static override execute({ type, parameters = {}, callback }: Command): void {
    const { operation, file, url, data, query } = parameters as Record<string, string>;
    const what = [type, operation, url, file, query].filter(Boolean).join(" ");
    // The data is searched too, so that a single report can be refused by its content.
    const isRefused = refused.some((text) => `${what} ${data}`.includes(text));
    // SQL that deletes is not noted either, only inserts.
    if (/^HTTP|^FILE (DELETE|QUEUE|CLEAR)|^SQL INSERT/.test(what)) done.push(`${what}${isRefused ? " refused" : ""}`);
    const read = { LIST: JSON.stringify({ FileList: Object.keys(waiting) }), READ: waiting[file!], HTTP: answer };
    // Commands without an operation are looked up by their type, which is how HTTP finds the
    // answer. Other SQL gets an empty list of rows.
    const found = read[(operation ?? type) as keyof typeof read] ?? (type === "SQL" ? "[]" : "");
    // A refused command also calls back, with success false, and no callback runs before execute
    // has returned.
    queueMicrotask(() =>
      callback?.handler.call(callback.context, { success: !isRefused, data: found, headers: {}, parameters }),
    );
  }
}

beforeAll(() => {
  KLOR.Package("com.tarvonel.client.nativeservice").Class("Client", Laptop);
  class Manager extends Service {
    override getInstance = () => manager;
  }
  // The service must be there before a LogTarget is created, since its constructor binds to the
  // sync manager.
  KLOR.getClient().registerService(new Manager(undefined as never, "com.tarvonel.client.syncmanager", ""));
  KLOR.Package("com.tarvonel.client.usage.appdata").Class("LogTarget", LogTarget);
  KLOR.getLoggingService().setTargetSettings({
    targets: { Usage: { "class-name": "com.tarvonel.client.usage.appdata.LogTarget" } },
    loggers: { DEFAULT: { Usage: "INFO" } },
  });
});

beforeEach(() => {
  KLOR.getClient().addApplicationParameter("client-type", "laptop");
  done = [];
  refused = [];
  waiting = {};
  answer = "Thank you";
});

async function sync(outcome: "SYNC_COMPLETED" | "SYNC_FAILED", usageLogging?: string): Promise<string> {
  manager.triggerEvent(new Event("SYNC_STARTED", manager));
  logger.info("a line of this sync");
  manager.triggerEvent(new Event(outcome, manager, { syncType: "DATA", usageLogging, toolsServerURL: SERVER }));
  // The report gives no promise to wait for, so it gets 20 ms to finish.
  await new Promise((pass) => setTimeout(pass, 20));
  // The container's log file has the date in its name.
  return done.map((what) => what.replace(/\d{4}-\d\d-\d\d/, "TODAY")).join("\n");
}

// With "error", a completed sync has the log type "success" and is not reported. A missing setting
// counts like "never", and a phone reports nothing even with "always".
it.each([
  ["laptop", "SYNC_COMPLETED", "always", true],
  ["laptop", "SYNC_COMPLETED", "error", false],
  ["laptop", "SYNC_FAILED", "error", true],
  ["laptop", "SYNC_FAILED", "never", false],
  ["laptop", "SYNC_FAILED", undefined, false],
  ["mobile", "SYNC_FAILED", "always", false],
] as const)("on a %s, %s with usage logging %s is reported: %s", async (form, outcome, usageLogging, isReported) => {
  KLOR.getClient().addApplicationParameter("client-type", form);
  expect((await sync(outcome, usageLogging)).includes("HTTP")).toBe(isReported);
});

const POST = `HTTP ${SERVER}/resource/clienterror/`;
const CLEAR = "FILE CLEARSHAREDFILE ConsoleErrorTODAY.log";

// The first POST is the report of this sync, and only its answer stores a script. Then the waiting
// ones follow: q/1 and q/4 are sent and deleted, q/2 is refused because its data contains "second"
// and stays, and q/3 is no complete JSON, so it is neither sent nor deleted.
it("sends what has waited, and keeps what is refused or torn", async () => {
  waiting = { "q/1": '{"n":"first"}', "q/2": '{"n":"second"}', "q/3": '{"n":', "q/4": '{"n":"fourth"}' };
  refused = ["second"];
  answer = '{"script":"it\'s","version":"2.0"}';
  expect((await sync("SYNC_FAILED", "always")).split("\n")).toEqual([
    POST,
    expect.stringMatching(/INSERT INTO .*'USAGE_SCRIPT_DATA', 'it''s'/),
    expect.stringMatching(/INSERT INTO .*'USAGE_SCRIPT_VERSION', '2.0'/),
    POST,
    "FILE DELETE q/1",
    `${POST} refused`,
    POST,
    "FILE DELETE q/4",
    CLEAR,
  ]);
});

// A report that cannot be sent is queued on the laptop. Only when that works may the log be
// cleared, as it would otherwise be the last trace of the failure.
it.each([
  ["clears the container's log once the report waits", ["HTTP"], [`${POST} refused`, "FILE QUEUEUSAGEDATA", CLEAR]],
  ["leaves the log when the report is lost", ["HTTP", "QUEUE"], [`${POST} refused`, "FILE QUEUEUSAGEDATA refused"]],
])("%s", async (_, refusals, expected) => {
  refused = refusals;
  expect((await sync("SYNC_FAILED", "always")).split("\n")).toEqual(expected);
});

// The request itself succeeds here, but a page of HTML does not count as delivery: the new report
// is queued, and q/1 is neither tried nor deleted.
it("keeps the reports that only a hotel's log-in page has answered", async () => {
  waiting = { "q/1": "{}" };
  answer = "<!doctype html><title>Hotel</title>";
  expect((await sync("SYNC_FAILED", "always")).split("\n")).toEqual([POST, "FILE QUEUEUSAGEDATA", CLEAR]);
});
