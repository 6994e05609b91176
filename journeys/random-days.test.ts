import { expect, it, onTestFailed, onTestFinished, vi } from "vitest";
import type { Person, Surroundings } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/random-work";
import { WRONG_CLOCKS } from "#modules/com.tarvonel.client.offline.sal.model/src/testing/own-clock";
import { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import { DayBook } from "#modules/com.tarvonel.client.sync/src/testing/day-book";
import type { Texts } from "#modules/com.tarvonel.client.sync/src/testing/last-typed";
import { Office } from "#modules/com.tarvonel.client.sync/src/testing/office";
import { startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";
import type { PrintSettings } from "../platform/print.ts";
import { OwnPage } from "./own-page.ts";
import { openRandomOffice } from "./random-office.ts";
import { offerRandomPages } from "./random-pages.ts";

// gathers what the org would print, with its pictures, since real printing takes seconds
vi.mock("../platform/print.ts", () => ({
  async printDocument(html: string, { readPicture }: PrintSettings) {
    const paths = [...html.matchAll(/ src="([^"]*)"/g)].map(([, path]) => path!);
    const pictures = await Promise.all(paths.map((path) => readPicture!(path)));
    return Buffer.from([html, ...pictures.map(String)].join("\n"));
  },
}));

/** `DAYS=200 DAY_SEED=1000` runs many days, `DAY_STEPS=1000` long ones. */
const DAYS = Number(process.env["DAYS"] ?? 2);
const STEPS = Number(process.env["DAY_STEPS"] ?? 100);
const SEED = Number(process.env["DAY_SEED"] ?? 1);

const seeds = Array.from({ length: DAYS }, (_, day) => SEED + day);

const PEOPLE = [
  { device: "tablet", username: "tech@demo.example" },
  { device: "phone", username: "tech@demo.example" },
  { device: "laptop", username: "de@demo.example" },
];

const ZONES = [
  { TimeZone: "Europe/Berlin", TimeZoneOffSet: "+01:00" },
  { TimeZone: "Asia/Kolkata", TimeZoneOffSet: "+05:30" },
  { TimeZone: "America/Los_Angeles", TimeZoneOffSet: "-08:00" },
];

/**
 * How often all devices sync in the evening. Changes may be refused, or conflict with other people's changes: then people
 * decide, and send them again. If the org refuses a machine, its new parts are moved to the machine above it, and may be
 * refused there, too.
 */
const ROUNDS = { least: 4, most: 12 };

/** Somebody who works on a device. */
interface Work {
  /** What the device reports about itself. */
  answers: Record<string, unknown>;
  /** The objects whose records can be edited. */
  objects: string[];
  step(): Promise<void>;
  endWork(): Promise<void>;
  /** Returns whether something still waits to be sent. */
  sendAll(): Promise<boolean>;
  readOrg(): Promise<ReadonlyMap<string, Texts>>;
  check(org: ReadonlyMap<string, Texts>): void;
  stop(): Promise<void>;
}

type Start = (around: Surroundings, person: Person) => Promise<Work>;

/** Kept for all days, since loading the code takes longer than a day's work. */
const pages = new Map<string, { page: OwnPage; start: Start }>();

async function openPage(device: string): Promise<{ page: OwnPage; start: Start }> {
  const page = new OwnPage();
  const start = await page.load<Start>(async () =>
    device === "laptop"
      ? (await import("./random-explorer.ts")).startExplorer
      : (await import("./random-application.ts")).startApplication,
  );
  pages.set(device, { page, start });
  return { page, start };
}

it.each(seeds)("everybody has the same, and all that was typed, after random day %i", async (seed) => {
  const org = await startOrg();
  const book = new DayBook();
  const around = { org, office: await Office.open(org), book };
  const dispatcher = await signIn(org, "dispatch@demo.example");
  const devices: { page: OwnPage; work: Work; chance: Chance }[] = [];
  const undo: (() => void)[] = [];
  const officeOfDay = { ...around, chance: new Chance(-seed), undo };
  const news = openRandomOffice(officeOfDay);
  news.push(...(await offerRandomPages(officeOfDay)));
  onTestFailed(() => console.log(book.diary.join("\n")));
  onTestFinished(async () => {
    for (const { page, work } of devices) await page.run(() => work.stop());
    await org.stop();
    for (const each of undo) each();
  });
  process.env["TZ"] = new Chance(seed).one(ZONES).TimeZone;
  for (const [index, { device, username }] of PEOPLE.entries()) {
    const { page, start } = pages.get(device) ?? (await openPage(device));
    const person = { seed: seed * PEOPLE.length + index, device, username };
    const chance = new Chance(person.seed);
    page.ahead = chance.one(WRONG_CLOCKS);
    devices.push({ page, work: await page.run(() => start(around, person)), chance });
  }
  for (const object of devices[0]!.work.objects) {
    for (const { Id } of await dispatcher.query(`SELECT Id FROM ${object}`)) book.known.add(Id!);
  }
  const onAll = <Answer>(act: (device: (typeof devices)[number]) => Promise<Answer>) =>
    Promise.all(devices.map((device) => device.page.run(() => act(device))));

  await onAll(async ({ page, work, chance }) => {
    for (let step = 0; step < STEPS && book.faults.length === 0; step++) {
      if (chance.happens(0.01)) news.pop()?.();
      if (chance.happens(0.01)) {
        page.ahead = chance.one(WRONG_CLOCKS);
        Object.assign(work.answers["LOGININFO"] as object, chance.one(ZONES));
      }
      await work.step();
    }
  });
  expect(book.faults).toEqual([]);

  org.switches.delay = 0;
  org.switches.mishaps.length = 0;
  // from here on they neither fail nor write anything
  for (const name of Object.keys(org.webServices)) delete org.webServices[name];
  await onAll(({ work }) => work.endWork());
  for (let round = 1, last = ROUNDS.least; round <= last; round++) {
    for (const { page, work } of devices) {
      // what still waits is sent in the next round, and reaches the other devices in the one after that
      if (await page.run(() => work.sendAll())) last = Math.min(Math.max(last, round + 2), ROUNDS.most);
    }
  }
  const records = new Map<string, Texts>((await onAll(({ work }) => work.readOrg())).flatMap((own) => [...own]));
  for (const { page, work } of devices) page.run(() => work.check(records));
  // parts follow their machine, even if somebody has typed another place into them
  for (const [name, { ZAVAZ__Parent__c: whole, ZAVAZ__Site__c: place }] of records) {
    if (whole && records.get(whole)?.["ZAVAZ__Site__c"] === place) book.typed.forget(name, ["ZAVAZ__Site__c"]);
  }
  book.check(records);
  expect(book.faults).toEqual([]);
  const files = await dispatcher.query(
    "SELECT Id, Name FROM Attachment WHERE Name LIKE '% %.jpg' OR (Name LIKE 'WO_%' AND Name != 'WO_REPORT.html')",
  );
  expect(files.map(({ Name }) => Name).toSorted()).toEqual([...book.files].toSorted());
  for (const { Id, Name } of files.filter(({ Name }) => Name!.startsWith("WO_"))) {
    const { body } = await dispatcher.get<string>(`/services/data/v60.0/sobjects/Attachment/${Id}/Body`);
    expect(body, Name).toMatch(/\nCustomer\nTechnician$/);
  }
});
