/*
 * Plays random days on which the office changes records, and sometimes rights and criteria, while
 * a device syncs. After the last step the device syncs once more undisturbed, and its rows are
 * noted. Then its cache is emptied and it is opened again, which gives the rows that a new device
 * would get. The day passes if the first set lacks none of the second. All choices are drawn from
 * one seeded `Chance`, and the diary of a failed day is printed.
 */
import { expect, it, onTestFailed, onTestFinished } from "vitest";
import { fullId } from "#org/crm/ids";
import { objects } from "#org/crm/objects";
import { passSeconds } from "#org/crm/times";
import { readData } from "#org/data-files";
import { startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import type { SyncType } from "../api.ts";
import { Chance } from "../testing/chance.ts";
import { Office } from "../testing/office.ts";
import { SyncDevice } from "../testing/sync-device.ts";
import "../purge.ts";

/** `DAYS=200 DAY_SEED=1000` runs many days. */
const DAYS = Number(process.env["DAYS"] ?? 2);
/**
 * Day n runs with the seed `SEED` + n, so `DAYS=200 DAY_SEED=1000` covers the seeds 1000 to 1199,
 * and a failed day can be picked by its seed with `DAYS=1`.
 */
const SEED = Number(process.env["DAY_SEED"] ?? 1);
const STEPS = 60;
/** A purge deletes what is this old, unless the server still lists it. */
const OLD = 40 * 86_400;

const [ORDER, LINE, MACHINE, SITE, STOCK, MEMBER] = [
  "Service_Order",
  "Service_Order_Line",
  "Installed_Product",
  "Site",
  "Product_Stock",
  "Service_Group_Members",
].map((name) => `ZAVAZ__${name}__c`) as [string, string, string, string, string, string];
const PEOPLE = ["005#1", "005#2", "005#3"].map(fullId);

/**
 * The reforms below edit `rights` and `criteria` in place, so each day has to put back what it
 * found.
 */
const { Technician: rights } = readData<{ Technician: Record<"hidden" | "private", string[]> }>("rights");
const { criteria } = readData<{ criteria: Record<string, string | null> }>("download");

it.each(Array.from({ length: DAYS }, (_, day) => SEED + day))(
  "has what a new device would get, whatever the office gives and takes during syncs, on random day %i",
  async (seed) => {
    const chance = new Chance(seed);
    const diary: string[] = [];
    // The copy must be deep: the lists in `rights` are spliced, and a shallow copy would change
    // along with them.
    const before = structuredClone({ rights, criteria });
    // The org starts with the clock 40 days back, so that its first records are already old enough
    // for a purge to consider.
    passSeconds(-OLD);
    const org = await startOrg();
    passSeconds(OLD);
    org.switches.pageSize = chance.one([10, 2000]);
    const device = await SyncDevice.start(org);
    onTestFailed(() => console.log(diary.join("\n")));
    onTestFinished(async () => {
      device.stop();
      await org.stop();
      Object.assign(rights, before.rights);
      Object.assign(criteria, before.criteria);
    });

    const office = await Office.open(org);
    const dispatcher = await signIn(org, "dispatch@demo.example");
    const idsOf = async (object: string) =>
      (await dispatcher.query<{ Id: string }>(`SELECT Id FROM ${object}`)).map(({ Id }) => Id);
    const one = async (object: string) => chance.one(await idsOf(object));
    const changeOne = async (object: string, values: Record<string, unknown>) =>
      office.change(object, { Id: await one(object), ...values });
    const deeds: Record<string, () => Promise<unknown>> = {
      "an order goes to somebody else": () => changeOne(ORDER, { OwnerId: chance.one(PEOPLE) }),
      "another record goes to somebody else": () =>
        changeOne(chance.one(["Account", "Contact", "Case", "Product2", SITE, MACHINE]), {
          OwnerId: chance.one(PEOPLE),
        }),
      "an order is about other things": async () =>
        changeOne(ORDER, {
          ZAVAZ__Company__c: await one("Account"),
          ZAVAZ__Contact__c: await one("Contact"),
          ZAVAZ__Component__c: await one(MACHINE),
          ZAVAZ__Site__c: await one(SITE),
        }),
      "a line is for another part": async () => changeOne(LINE, { ZAVAZ__Product__c: await one("Product2") }),
      "an order has a warranty": async () => {
        const [ZAVAZ__Service_Order__c, ZAVAZ__Warranty__c] = [await one(ORDER), await one("ZAVAZ__Warranty__c")];
        await office.add("ZAVAZ__Entitlement_History__c", { ZAVAZ__Service_Order__c, ZAVAZ__Warranty__c });
      },
      "a checklist is answered": async () => office.add("ZAVAZ__Checklist__c", { ZAVAZ__What_Id__c: await one(ORDER) }),
      "an appointment moves": () => {
        // With draws from 0 up to 1, the start lies between 10 days ago and 30 days ahead: 0.1
        // gives 6 days ago, 0.5 gives 10 days ahead. The visit lasts an hour.
        const start = Date.now() + (chance.next() * 40 - 10) * 86_400_000;
        const [StartDateTime, EndDateTime] = [start, start + 3_600_000].map((time) => new Date(time).toISOString());
        return changeOne("Event", { OwnerId: chance.one(PEOPLE), StartDateTime, EndDateTime });
      },
      "a technician gets another van": async () => changeOne(MEMBER, { ZAVAZ__Inventory_Location__c: await one(SITE) }),
      "parts move to another van": async () => changeOne(STOCK, { ZAVAZ__Location__c: await one(SITE) }),
      "there is a new customer": () => office.add("Account", { Name: `Customer ${chance.next()}` }),
      "a record is deleted": async () => {
        const object = chance.one([LINE, "Contact", MACHINE]);
        const [first, ...others] = await idsOf(object);
        // The last record of an object is never deleted, since other deeds still have to find one
        // to pick.
        if (others.length > 0) await office.delete(object, first!);
      },
    };
    const reforms: typeof deeds = {
      "technicians see other records": async () => {
        const [object, kind] = [
          chance.one(["Account", "Contact", "Product2", MACHINE]),
          chance.one(["private", "hidden"]),
        ];
        // A toggle: an object that is in the list leaves it, any other joins it. The same draw
        // twice in a day therefore undoes itself.
        const list = rights[kind as keyof typeof rights];
        if (list.includes(object)) list.splice(list.indexOf(object), 1);
        else list.push(object);
        // Announced only after the list has changed, so that whoever reacts finds the new rights.
        org.happen("the configuration changes");
      },
      "other records are chosen": async () => {
        const object = chance.one(["Account", "Contact", "Product2", MACHINE, ORDER]);
        // Switches between no criterion and the user's own records; an object that has another
        // criterion loses it first.
        criteria[object] = criteria[object] === null ? "OwnerId = '{user}'" : null;
        org.happen("the configuration changes");
      },
      "devices look further ahead": async () => {
        org.switches.settings["Synchronization To Get Events"] = chance.one(["7", "30", "60"]);
        org.happen("the configuration changes");
      },
    };

    // Starts a sync, or waits for its turn: if `startSync` returns nothing, the loop waits until a
    // run stops and tries again.
    const run = async (type: SyncType) => {
      for (let hasBegun = false; !hasBegun; ) {
        // Listens before starting, since a run that stopped quickly would otherwise go unheard and
        // the wait would never end.
        const ended = device.hears("SYNC_STOPPED");
        hasBegun = Boolean(device.manager.startSync({ type }));
        await ended;
      }
    };
    // Reads only tables of the org's objects that exist on the device, so the device's own
    // bookkeeping isn't compared. Each row carries its table's name, to tell apart equal rows of
    // different objects.
    const read = () => {
      const present = device.read<{ name: string }>("SELECT name FROM sqlite_master").map(({ name }) => name);
      const tables = [...objects.keys()].filter((table) => present.includes(table));
      return tables.flatMap((table) => device.read(`SELECT * FROM \`${table}\``).map((row) => ({ table, ...row })));
    };

    // what these change only comes with the next configuration, and then only what the device lacks
    const hasReforms = chance.happens(0.5);
    // Added to the same object that the steps draw from, so reforms mix with ordinary deeds.
    if (hasReforms) Object.assign(deeds, reforms);
    const syncs: SyncType[] = [
      "ONECALLSYNC",
      "ONECALLSYNC",
      "AGGRESSIVE",
      "PURGE",
      ...(hasReforms ? ["CONFIG" as const] : []),
    ];
    await device.open();
    await device.readMetadata();
    for (let step = 0; step < STEPS; step++) {
      const [name, deed] = chance.one(Object.entries(deeds));
      const type = chance.happens(0.6) ? chance.one(syncs) : undefined;
      diary.push(`${name}${type ? ` during ${type}` : ""}`);
      // The sync is started first and the deed right after it, so the change can land in the
      // middle of the run. Both must end before the next step; without a sync, the deed is done
      // alone.
      await Promise.all([type && run(type), deed()]);
    }
    // Reforms reach the device only with a configuration, so one has to follow the last of them
    // before the data sync that closes the day.
    if (hasReforms) await run("CONFIG");
    await run("ONECALLSYNC");

    // After reforms, only the table and id count, as records that the device already held may have
    // older contents. On other days the whole row must match, so a single outdated field fails the
    // day.
    const asText = (row: Record<string, unknown>) =>
      hasReforms ? `${row["table"]} ${row["Id"]}` : JSON.stringify(row);
    // Must be read before the cache is emptied, as opening the device again replaces what it
    // holds.
    const held = new Set(read().map(asText));
    device.run("DELETE FROM ClientCache");
    await device.open();
    // Compares in one direction only. If the device held A, B and C and a new one gets A and B,
    // the day passes; if the new one gets A and D, it fails and shows D.
    expect(
      read()
        .map(asText)
        .filter((row) => !held.has(row)),
    ).toEqual([]);
  },
);
