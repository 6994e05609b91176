/** Interrupts syncs at many places, in each of several ways. Each way has a file of its own, so that they run side by side. */
import { setImmediate as moment } from "node:timers/promises";
import { beforeAll, expect, it, vi } from "vitest";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { signIn } from "#org/testing/visitor";
import type { SyncType } from "../api.ts";
import { startDevice } from "./start-device.ts";

/** How often a sync is interrupted, spread evenly over its requests to the container and to the server. */
const PLACES = 20;

vi.setConfig({ testTimeout: 900_000 }); // with other work on the same machine, the tests take ten times as long as alone

const ORDER = "a0W000000000001EAA";

/**
 * Tables that aren't compared: the device's own, those that a run only builds or takes notes in, and those of files, which
 * have syncs of their own.
 */
const OWN = /^(sqlite_|TEMP__|Client|SynchronousCache|SFRecordName|SFAttachments|TarvonelEventIdMapping)/;

/** The rows of each table, as one text. */
type Contents = Record<string, string>;

/** What the device holds before the configuration changes, and after an undisturbed sync of each kind. */
let old: Contents;
let oldDatabase: Buffer;
const complete: Partial<Record<SyncType, Contents>> = {};

const { org, device } = await startDevice();

beforeAll(async () => {
  await device.open();
  old = contents();
  oldDatabase = device.copy();
  for (const type of ["CONFIG", "INITIAL"] as const) {
    if (type === "INITIAL") await endPage();
    changeConfiguration();
    await syncs[type]();
    complete[type] = contents();
  }
});

/** New settings, a renamed process and a new field. */
function changeConfiguration(): void {
  org.switches.secondSettings = true;
  org.happen("the configuration changes");
}

/**
 * Ends the page: after a new configuration a data sync may have begun by itself, which must not disturb the next first sync.
 */
async function endPage(): Promise<void> {
  await device.losePower();
  device.restart();
}

async function returnToOldConfiguration(): Promise<void> {
  await endPage();
  org.switches.secondSettings = false;
  delete org.switches.newerConfiguration;
  device.takeOver(oldDatabase);
}

/** Everything that the org has brought to the device. */
function contents(): Contents {
  const tables = device.read<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name");
  return Object.fromEntries(
    tables
      .filter(({ name }) => !OWN.test(name))
      .map(({ name }) => [
        name,
        device
          .read(`SELECT * FROM \`${name}\``)
          .map((row) => JSON.stringify(row))
          .sort()
          .join("\n"),
      ]),
  );
}

/** The tables that are not the same. */
function differing(found: Contents, expected: Contents = {}): string[] {
  const tables = Object.keys({ ...found, ...expected });
  return tables.filter((table) => found[table] !== expected[table]);
}

/** Runs a sync. If another one has begun by itself, this one follows it. */
async function run(type: SyncType): Promise<void> {
  for (let hasBegun = false; !hasBegun; ) {
    const ended = device.hears("SYNC_STOPPED");
    hasBegun = Boolean(device.manager.startSync({ type }));
    await ended;
  }
}

const syncs = {
  INITIAL: () => {
    device.run("DELETE FROM ClientCache");
    return device.open();
  },
  CONFIG: () => run("CONFIG"),
  ONECALLSYNC: () => run("ONECALLSYNC"),
};

/** Each returns whether the application has opened again. */
const mishaps = {
  "the power goes": async () => {
    device.restart();
    await device.open();
    return true;
  },
  "the disk is full": async (sync: Promise<unknown>) => {
    device.run("PRAGMA max_page_count = 1"); // until the next start
    await Promise.race([sync, device.hears("SYNC_FAILED")]);
    device.restart();
    await device.open();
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
 * Runs the sync again and again, each time a little further before the mishap. Tells `after` whether the application is open.
 */
async function interrupt(
  sync: () => Promise<unknown>,
  mishap: keyof typeof mishaps,
  { before, after }: { before(place: number): PromiseLike<void> | void; after(isOpen: boolean): Promise<void> },
): Promise<void> {
  device.requestsLeft = ALL;
  await sync();
  const requests = ALL - device.requestsLeft;
  const isPower = mishap === "the power goes";
  for (let place = 1; place <= PLACES; place++) {
    await before(place);
    const last = Math.floor((requests * place) / (PLACES + 1));
    device.requestsLeft = isPower ? last : ALL;
    let isOver = false; // the sync may need fewer requests than in the first run, which another sync may have preceded
    const running = sync().then(() => {
      isOver = true;
    });
    while (!isOver && device.requestsLeft > (isPower ? 0 : ALL - last)) await moment();
    await after(await mishaps[mishap](running));
  }
}

/** Declares the tests for one kind of mishap. */
export function interruptSyncs(mishap: keyof typeof mishaps): void {
  it.each(["INITIAL", "CONFIG"] as const)(`leaves nothing half done when during %s ${mishap}`, async (type) => {
    const expected = complete[type];
    await interrupt(syncs[type], mishap, {
      async before() {
        await returnToOldConfiguration();
        changeConfiguration();
      },
      async after(isOpen) {
        if (type === "CONFIG") expect([differing(contents(), old), differing(contents(), expected)]).toContainEqual([]);
        else if (isOpen) {
          expect(differing(contents(), expected)).toEqual([]);
          await endPage(); // an open application may have begun a data sync, and never runs a first sync after that
        }
        await syncs[type]();
        expect(differing(contents(), expected)).toEqual([]);
      },
    });
  });

  it(`loses nothing that was typed when during a data sync ${mishap}`, async () => {
    const office = await signIn(org);
    const select = `SELECT ZAVAZ__City__c AS city FROM ZAVAZ__Service_Order__c WHERE Id = '${ORDER}'`;
    let city = "";
    await interrupt(syncs.ONECALLSYNC, mishap, {
      before(place) {
        city = `${mishap} ${place}`;
        const values = JSON.stringify({ Id: ORDER, ZAVAZ__City__c: city });
        device.run(`UPDATE ZAVAZ__Service_Order__c SET ZAVAZ__City__c = '${city}' WHERE Id = '${ORDER}'`);
        device.run(
          insertInto("ClientSyncLog", { Id: ORDER, operation: "update", record_type: "master", new_values: values }),
        );
      },
      async after() {
        expect(device.read(select)).toEqual([{ city }]);
        await syncs.ONECALLSYNC();
        expect([device.read(select), device.read("SELECT * FROM ClientSyncLog")]).toEqual([[{ city }], []]);
        const { body } = await office.get(`/services/data/v60.0/sobjects/ZAVAZ__Service_Order__c/${ORDER}`);
        expect(body["ZAVAZ__City__c"]).toBe(city);
      },
    });
  });
}
