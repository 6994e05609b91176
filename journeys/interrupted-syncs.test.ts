/*
 * Interrupts syncs at seven places by each of four mishaps and compares what the device then holds
 * with what undisturbed syncs brought. Each round switches the org to its other settings, so that
 * the sync has something to change, and ends with an undisturbed sync that must complete it. All
 * cases share one org and one device, so a round starts from what the one before left.
 */
import { setImmediate as moment } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { SyncDevice } from "#modules/com.tarvonel.client.sync/src/testing/sync-device";
import { type Org, startOrg } from "#org/org";

/** Spread evenly over the requests of a sync, to the container as well as to the server. */
const PLACES = 7;

/** What belongs to the device alone, and what a run only builds. */
const OWN = /^(sqlite_|TEMP__|Client|SynchronousCache|SFRecordName)/;

type Contents = Record<string, string[]>;

let org: Org;
let device: SyncDevice;
/** What undisturbed syncs bring, by the settings of the org. */
const complete = new Map<boolean, Contents>();

beforeAll(async () => {
  org = await startOrg();
  device = await SyncDevice.start(org);
  org.happen("the configuration changes");
  await open();
  for (const secondSettings of [false, true]) {
    org.switches.secondSettings = secondSettings;
    await syncs.INITIAL();
    complete.set(secondSettings, contents());
  }
});
afterAll(async () => {
  device.stop();
  await org.stop();
});

/** Starts the application, which does whatever the device needs before it opens. */
async function open(): Promise<void> {
  // The event is listened for before the run starts, or it could pass unheard.
  const opened = device.hears("SYNC_FINISHED_INITIALIZING");
  device.synchronizer.run();
  await opened;
}

/** Everything that the org has brought to the device. */
function contents(): Contents {
  const tables = device.read<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name");
  // Rows are compared as sorted JSON, so the order in which a sync wrote them does not matter.
  return Object.fromEntries(
    tables
      .filter(({ name }) => !OWN.test(name))
      .map(({ name }) => [
        name,
        device
          .read(`SELECT * FROM \`${name}\``)
          .map((row) => JSON.stringify(row))
          .sort(),
      ]),
  );
}

const syncs = {
  INITIAL: () => {
    device.run("DELETE FROM ClientCache");
    return open();
  },
  CONFIG: () => {
    const ended = device.hears("SYNC_STOPPED");
    device.manager.startSync({ type: "CONFIG" });
    return ended;
  },
};

/** Each answers whether the application has opened again. */
const mishaps = {
  "the power goes": async () => {
    device.restart();
    await open();
    return true;
  },
  "the disk is full": async (sync: Promise<unknown>) => {
    device.run("PRAGMA max_page_count = 1"); // until the next start
    // A sync that has little left to write may end without failing, hence the race.
    await Promise.race([sync, device.hears("SYNC_FAILED")]);
    device.restart();
    await open();
    return true;
  },
  "the connection is cut, and the technician gives up": async () => {
    device.isConnected = false;
    await moment();
    device.manager.stopSync(true);
    device.isConnected = true;
    return false;
  },
  "the server fails": async (sync: Promise<unknown>) => {
    org.switches.mishaps = [{ kind: "broken" }];
    await Promise.race([sync, device.hears("SYNC_FAILED")]);
    org.switches.mishaps = [];
    device.manager.stopSync();
    return false;
  },
};

const ALL = 1e9;

/**
 * The counter falls from ALL with the requests, so the difference is the number that one whole
 * sync makes.
 */
async function countRequests(sync: () => Promise<unknown>): Promise<number> {
  device.requestsLeft = ALL;
  await sync();
  return ALL - device.requestsLeft;
}

const cases = (["INITIAL", "CONFIG"] as const).flatMap((type) =>
  (Object.keys(mishaps) as (keyof typeof mishaps)[]).map((mishap) => [type, mishap] as const),
);

it.each(cases)("leaves nothing half done when during %s %s", async (type, mishap) => {
  const sync = syncs[type];
  const requests = await countRequests(sync);
  const isPower = mishap === "the power goes";
  for (let place = 1; place <= PLACES; place++) {
    const old = contents();
    org.switches.secondSettings = !org.switches.secondSettings;
    const expected = complete.get(org.switches.secondSettings)!;

    // With 40 requests, places 1 to 7 come after 5, 10 and so on up to 35 requests.
    const before = Math.floor((requests * place) / (PLACES + 1));
    // A power cut gives the device just that many requests and waits until they are used up; the
    // other mishaps give it ALL and strike once that many are spent.
    device.requestsLeft = isPower ? before : ALL;
    const running = sync();
    while (device.requestsLeft > (isPower ? 0 : ALL - before)) await moment();
    const isOpen = await mishaps[mishap](running);
    // A CONFIG sync must leave the old or the new contents as a whole. An INITIAL one is judged
    // here only if the application has opened again, and then it must be complete.
    if (type === "CONFIG") expect([old, expected]).toContainEqual(contents());
    else if (isOpen) expect(contents()).toEqual(expected);

    await sync();
    expect(contents()).toEqual(expected);
  }
});
