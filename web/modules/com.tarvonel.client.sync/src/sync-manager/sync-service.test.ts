/*
 * Starts runs on a simulated device with a test org as its server, and compares three traces: what
 * the steps note in done, the order of the events, and the rows left in ClientCache. The step
 * classes are registered once by name, so that an eventConfig can list them, while the device and
 * both lists are new for each test. Most tests go through run(), which returns shortly after the
 * run has stopped; the others start the manager themselves to look at a run in progress.
 */
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { type Event, ExtensionRunner } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import type { MessageOptions } from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { emptyDevice } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/empty-device";
import { type Org, startOrg } from "#org/org";
import type { StepGroup, SyncType } from "../api.ts";
import { trySql } from "../sync-step/device-requests.ts";
import { askServer } from "../sync-step/server-requests.ts";
import { SyncStep } from "../sync-step.ts";
import { SyncDevice } from "../testing/sync-device.ts";

const REPORTED = ["SYNC_STARTED", "SYNC_PROGRESS", "SYNC_COMPLETED", "SYNC_FAILED", "SYNC_STOPPED", "SYNC_PAUSED"];

/** Other modules are plain scripts, and their statements plain texts. */
const [SELECT_ONE, SELECT_TWO] = ["SELECT 1 AS one" as unknown as Sql, "SELECT 2 AS two" as unknown as Sql];

let org: Org;
let device: SyncDevice;
let events: string[];
/**
 * beforeEach puts new arrays in place, so steps and listeners have to reach them through these
 * variables and not keep an array of their own.
 */
let done: string[];

/** Steps that tell this test what they did. */
const steps = {
  AtOnce: class extends SyncStep {
    protected override perform(): void {
      done.push("at once");
    }
  },
  Asks: class extends SyncStep {
    protected override async perform(): Promise<void> {
      const data = { eventType: "SYNC", eventName: "MASTER_SYNC_LOG" };
      await askServer(this, { methodName: "DataSyncRequest", data });
      // Noted after the server's answer. The prefix is that of the ids made by
      // FailedRuns.requestIdFor, so true means that the step went out under such an id.
      done.push(`asked as ${this._getClientId()?.startsWith("Sync_")}`);
    }
  },
  /** Written in the way of other modules. */
  Listens: class extends SyncStep {
    /**
     * Returns without a promise while both answers may still be due. The run has to learn from the
     * requests, which get the step as their first argument, when the step is over.
     */
    override trigger(): void {
      const handler = ([row]: object[]) => void done.push(JSON.stringify(row));
      trySql(this, { query: SELECT_ONE }, { handler });
      const data = { eventType: "SYNC", eventName: "MASTER_SYNC_LOG" };
      askServer(
        this,
        { methodName: "DataSyncRequest", data },
        { handler: (reply) => void done.push(`${reply?.success}`) },
      );
    }
  },
  ListensAgain: class extends SyncStep {
    override async trigger(): Promise<void> {
      await trySql(this, { query: SELECT_ONE });
      const handler = ([row]: object[]) => void done.push(JSON.stringify(row));
      // The second statement starts in a later turn, after the first has been answered. Its row is
      // expected before the clean-up, so the step mustn't count as finished in between.
      KLOR.doLater(() => void trySql(this, { query: SELECT_TWO }, { handler }));
    }
  },
  Breaks: class extends SyncStep {
    protected override async perform(): Promise<void> {
      throw new Error("The disk is full");
    }
  },
  BreaksInItsOwnWay: class extends SyncStep {
    override trigger(): void {
      // Throws straight out of trigger, so there is no promise to carry the error, unlike with the
      // async perform above.
      throw new Error("Nothing to do");
    }
  },
  BreaksAtAnAnswer: class extends SyncStep {
    override trigger(): void {
      // The statement yields a single row, so second is undefined and reading from it throws
      // inside the handler, not in trigger itself.
      trySql(this, { query: SELECT_ONE }, { handler: ([, second]) => second!["one"] });
    }
  },
  BreaksInTheMaking: class extends SyncStep {
    /**
     * The error leaves the constructor, so there is no step yet that could be triggered or report
     * a failure itself.
     */
    constructor(...given: ConstructorParameters<typeof SyncStep>) {
      super(...given);
      throw new Error("Nothing to make");
    }
  },
  Waits: class extends SyncStep {
    protected override perform(): Promise<void> {
      // Stays pending, which keeps the run open until something stops it.
      return new Promise(() => {});
    }
  },
};
// Set on each class's own prototype, so SyncStep keeps its cleanUp. The note shows when a run
// cleans up, and that it does so once and not after every step.
for (const step of Object.values(steps)) step.prototype.cleanUp = async () => void done.push("clean-up");

beforeAll(async () => {
  org = await startOrg();
  for (const [name, step] of Object.entries(steps)) KLOR.Package("com.tarvonel.client.sync.api").Class(name, step);
});
afterAll(() => org.stop());

beforeEach(async () => {
  device = await SyncDevice.start(org);
  for (const statement of emptyDevice()) device.run(statement);
  [events, done] = [[], []];
  for (const name of REPORTED) {
    device.manager.bind(name, ({ type, data }: Event<{ currentStep?: number; totalCount?: number }>) => {
      // Progress is noted with its numbers, such as "PROGRESS 1/6"; of other events the bare name
      // is enough.
      const progress = type === "SYNC_PROGRESS" ? ` ${data?.currentStep}/${data?.totalCount}` : "";
      events.push(`${type!.replace("SYNC_", "")}${progress}`);
    });
  }
});
afterEach(() => {
  // The org outlives the single test, unlike the device, so its switches must be set back here.
  org.switches.mishaps = [];
  device.stop();
});

async function run(type: SyncType, eventConfig: StepGroup[]): Promise<void> {
  // Listening starts before the run does, so that even a very short run can't end unheard.
  const end = device.hears("SYNC_STOPPED");
  device.manager.startSync({ type, eventConfig });
  await end;
  // Cache writes aren't awaited before SYNC_STOPPED, and checkEncryption goes on by itself after a
  // configuration run. The pause gives them time before a test looks at the results.
  await wait(20);
}

const cache = () =>
  Object.fromEntries(
    device.read<{ key: string; value: string }>("SELECT * FROM ClientCache").map((row) => [row.key, row.value]),
  );

describe("a run", () => {
  it("goes through its groups and ends with the clean-up of the last step", async () => {
    // The total is 6: four entries in the groups, plus the 2 that trackProgress adds for what
    // follows the steps. Three steps report, as 0, 1 and 2, and the end then jumps to 6/6.
    await run("CONFIG", [["AtOnce", "", "Asks"], [], ["AtOnce"]]);
    expect(done).toEqual(["at once", "asked as true", "at once", "clean-up"]);
    expect(events).toEqual([
      "STARTED",
      "PROGRESS 0/6",
      "PROGRESS 1/6",
      "PROGRESS 2/6",
      "COMPLETED",
      "PROGRESS 6/6",
      "STOPPED",
    ]);
    expect(cache()).toMatchObject({
      "SYNC_STATUS.CONFIG": "Success",
      "LAST_SYNC_TIME.CONFIG_SUCCESS": expect.any(String),
    });
    expect(device.manager.getIsRunning()).toBe(false);
  });

  it("tells steps their answers by handlers, too, as often as somebody starts the same groups", async () => {
    // Both runs get the same arrays, so a run that took entries out of them would leave the second
    // one with less to do.
    const groups = [["Listens"], ["ListensAgain"]];
    await run("CONFIG", groups);
    await run("CONFIG", groups);
    const answers = ['{"one":1}', "true", '{"two":2}', "clean-up"];
    expect(done).toEqual([...answers, ...answers]);
  });

  it("doesn't take a second a step in a hidden window, where browsers run delayed timers once a second", async () => {
    const { setTimeout: runLater } = globalThis;
    // A delay of 0 stays 0, but 20 becomes 1000. The real timer is fetched beforehand, since the
    // stub would otherwise call itself.
    const inHiddenWindow = (work: () => void, delay = 0) => runLater(work, delay && Math.max(delay, 1000));
    vi.stubGlobal("setTimeout", inHiddenWindow);
    // Once there is a document, untilHandsAreFree asks it for an open dialog; null lets it go on.
    vi.stubGlobal("document", { hidden: true, querySelector: () => null });
    onTestFinished(() => void vi.unstubAllGlobals());
    const begin = performance.now();
    await run("ONECALLSYNC", Array(10).fill(["Asks"]));
    // Ten steps and one clean-up make 11 notes. A delayed timer in each step would add up to at
    // least 10 seconds, well over the limit of 8.
    expect([done.length, performance.now() - begin < 8000]).toEqual([11, true]);
  });

  it.each(["Breaks", "IsUnknown", "BreaksInItsOwnWay", "BreaksAtAnAnswer", "BreaksInTheMaking"])(
    "puts nothing in place when a step %s",
    async (step) => {
      await run("CONFIG", [[step], ["AtOnce"]]);
      // STOPPED comes last, so FAILED stands just before it. The empty list shows that neither the
      // next group nor a clean-up has run.
      expect([done, events.at(-2)]).toEqual([[], "FAILED"]);
      expect(cache()["LAST_SYNC_TIME.CONFIG_SUCCESS"]).toBeUndefined();
    },
  );

  it("comes to its end, though a module has promised work for it and does not bring the class", async () => {
    // Throws at once instead of returning a rejected promise. runExtensions makes the call inside
    // its try, so either way the error is logged and the run goes on.
    vi.spyOn(ExtensionRunner, "run").mockImplementationOnce(() => {
      throw new Error("There is no class Missing");
    });
    await run("CONFIG", [["AtOnce"]]);
    expect([events.at(-1), device.manager.getIsRunning()]).toEqual(["STOPPED", false]);
  });

  it("comes to its end and tells everybody, whatever a listener does", async () => {
    const fail = () => {
      throw new Error("Nothing to show");
    };
    // Bound after the listeners of beforeEach, for an event in the middle of the run and for its
    // last one.
    for (const name of ["SYNC_EVENT_COMPLETED", "SYNC_STOPPED"]) device.manager.bind(name, fail);
    await run("CONFIG", [["AtOnce"]]);
    expect([events.slice(-3), device.manager.getIsRunning()]).toEqual([
      ["COMPLETED", "PROGRESS 3/3", "STOPPED"],
      false,
    ]);
  });

  it("carries the id of the attempt that has lost its connection", async () => {
    device.manager.startSync({ type: "ONECALLSYNC", eventConfig: [["Waits"]] });
    await device.hears("SYNC_STARTED");
    const id = device.manager.getRequestId();
    expect(device.manager.stopSync(true)).toBe(true);
    // Leaves time to store the failed run's id, which has to outlast the restart.
    await wait(20);
    device.restart();
    // The type differs on purpose: FailedRuns files all data syncs under one key, so this run
    // takes over the id of the failed ONECALLSYNC.
    device.manager.startSync({ type: "AGGRESSIVE", eventConfig: [["Waits"]] });
    await device.hears("SYNC_STARTED");
    expect(device.manager.getRequestId()).toBe(id);
  });
});

it("restarts a laptop that asks for it after a new configuration, also when the back key closes the message", async () => {
  KLOR.getClient().addApplicationParameter("client-type", "laptop");
  device.answers["ENCRYPT_OR_DECRYPT"] = '{"restartApp":true}';
  Object.assign(device.application, {
    // Plays the back key: the handler gets an empty answer, provided that backAnswers is set.
    // Without that flag no restart would be requested.
    showMessage: ({ handler, backAnswers }: MessageOptions) => backAnswers && handler!(""),
  });
  const restart = vi.spyOn(Facade, "createAppRestartRequest");
  await run("CONFIG", [["AtOnce"]]);
  expect(restart).toHaveBeenCalledOnce();
});

it("ends a reminder at once, and without the server", async () => {
  device.isConnected = false;
  void device.synchronizer.performSync("CONFIG_SYNC_REMINDER");
  await device.hears("SYNC_STOPPED");
  expect(cache()["IS_CONFIG_SYNC_DUE"]).toBe("true");
  // finishRun releases the run after it has announced the stop, so the manager is asked a little
  // later.
  await wait(20);
  expect(device.manager.getIsRunning()).toBe(false);
});

describe("a run beside another", () => {
  // The columns are the running type, the type started beside it, and the type that the manager
  // reports afterwards.
  it.each<[SyncType, SyncType, SyncType | undefined]>([
    ["ONECALLSYNC", "AGGRESSIVE", "ONECALLSYNC"],
    ["ONECALLSYNC", "CONFIG", "ONECALLSYNC"],
    ["CONFIG", "ONECALLSYNC", "CONFIG"],
    ["CONFIG", "CONFIG", "CONFIG"],
    ["CONFIG", "INSERT_LOCAL_RECORDS", "CONFIG"],
    ["CONFIG_SYNC_REMINDER", "ONECALLSYNC", "ONECALLSYNC"],
  ])("while %s runs, %s leaves %s running", async (first, second, expected) => {
    const eventConfig = [["Waits"]];
    device.manager.startSync({ type: first, eventConfig });
    await device.hears("SYNC_STARTED");
    const started = device.manager.startSync({ type: second, eventConfig });
    expect(device.manager.getSyncType()).toBe(expected);
    // If the second type is the expected one, its start must return something truthy and the first
    // run must have stopped by then. For CONFIG after CONFIG this means that the new run replaces
    // the old one.
    expect([Boolean(started), events.includes("STOPPED")]).toEqual([expected === second, expected === second]);
  });

  it("prepares an empty device as soon as a data sync has ended", async () => {
    device.manager.startSync({ type: "ONECALLSYNC", eventConfig: [["Asks"]] });
    await new Promise<void>((goOn) => device.manager.beforeFirstRun(goOn));
    // Two runs have completed, yet done holds the notes of one: the run that prepares the device
    // uses none of the step classes above.
    expect([done, events.filter((event) => event === "COMPLETED")]).toEqual([
      ["asked as true", "clean-up"],
      ["COMPLETED", "COMPLETED"],
    ]);
    expect(device.manager.beforeFirstRunCompleted()).toBe(true);
  });
});
