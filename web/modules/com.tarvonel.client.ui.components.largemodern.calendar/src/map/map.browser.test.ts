/*
 * Drives the calendar's map view in a browser and checks its pins, routes, notices and boxes.
 * Before each test the map service is put in place, and connectivity, location tracking and toasts
 * are replaced. `showMap` then builds a calendar around a fresh `map` object, which the tests
 * share and read from, together with the spies and the page. All houses stand along the equator,
 * so a rounded longitude is a house number. The view draws asynchronously, so tests poll for a
 * result before they assert anything else.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { KLOR } from "#lib/utils";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { SystemData, type UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { clearScreen } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import type { CalendarEvent, EventAddress } from "#toolkit/calendar/events/event-record";
import type { CalendarMap } from "../events/map-object.ts";
import { prepareCalendar, showCalendar } from "../testing/calendar.ts";
import { loadGoogleMaps } from "./google-maps.ts";
import type { Position } from "./map-service.ts";

/** One street along the equator: house 3 is at longitude 3. */
const line = [[0, 0], [0, 9]]; // biome-ignore format: a pair of corners
const street = { name: "Main Street", town: "12345 Town", last: 9, line };
/**
 * With a single street on it, an address such as "Elsewhere 1" is one that nobody finds.
 */
const land = { streets: [street], towns: {}, lanes: [], entrances: {}, roads: [], water: [], parks: [] };

/**
 * Months count from zero, so 5 is June, which matches the "2026-06" that `order` writes.
 */
const TODAY = new Date(2026, 5, 16);

/**
 * Replaced by each call of `showMap`; helpers such as `houses` read whichever map is current.
 */
let map: CalendarMap;
const setPrevNextDisabled = vi.fn();

beforeEach(async () => {
  prepareCalendar();
  Object.assign(globalThis, { mappedLand: land });
  // The script leaves `google` behind, so only the first test has to load it.
  if (!globalThis.google) await KLOR.cachedScript("/platform/org/maps/map-service.js");
  globalThis.mapService = await loadGoogleMaps(google!);
  // Answers at once that there is a connection. Every service other than the sync manager is
  // undefined.
  const connected = { checkConnectivity: () => new KLOR.Deferred().resolve() };
  const find = (name: string) => (name === "com.tarvonel.client.syncmanager" ? connected : undefined);
  vi.spyOn(KLOR.getClient(), "getServiceInstance").mockImplementation(find as never);
  const nowhere = { execute: () => new KLOR.Deferred().reject() };
  vi.spyOn(Facade, "createLocationTrackingRequest").mockReturnValue(nowhere as never);
  vi.spyOn(KLOR.Msg, "toast").mockReturnValue(() => {});
});
afterEach(() => {
  clearScreen();
  vi.restoreAllMocks();
});

/**
 * A number stands for a house in Main Street, an object is the address itself. `order(1, 8)` is a
 * visit to house 1 on 16 June from 08:00 to 08:30 with the title "At 8". Orders of the same day
 * and hour share an id.
 */
function order(house: number | EventAddress, hour: number, day = 16): CalendarEvent {
  const time = `2026-06-${day} ${String(hour).padStart(2, "0")}`;
  const address = typeof house === "number" ? { street: `Main Street ${house}` } : house;
  return {
    id: `${day}-${hour}`,
    start: `${time}:00:00`,
    end: `${time}:30:00`,
    title: `At ${hour}`,
    woName: "WO-1",
    address,
  };
}

function showMap(events: CalendarEvent[], user: UserInfo = {}): void {
  vi.spyOn(SystemData, "getUserInfo").mockReturnValue(user);
  map = { markers: [], container: { setPrevNextDisabled } };
  const enableEventBars = { getMap: () => map };
  map.carousel = showCalendar(events, { viewMode: "map", enableSwipeNavigate: false, enableEventBars });
  const ground = document.createElement("div");
  ground.className = "dpxevent-map";
  map.carousel.element.append(ground);
  const options = { zoom: 2, minimumZoom: 2, mapType: "road", fullScreenControl: false } as const;
  map.api = mapService!.createMap(ground, { ...options, centre: { lat: 0, lng: 0 } });
  // The day is set last, when `api` exists, because a calendar without a map draws nothing.
  map.carousel.setDate(TODAY);
}

const notices = () => vi.mocked(KLOR.Msg.toast).mock.calls.map(([{ text }]) => text);
const houses = () => map.markers.map(({ marker }) => Math.round(marker.position.lng));
/**
 * While a day is still being looked up, the last call is `[true]`; waiting for `[false]` thus
 * means waiting for the drawing to end.
 */
const isFree = () => expect.poll(() => setPrevNextDisabled.mock.lastCall).toEqual([false]);

const home = { street: "Main Street 5", city: "Town", state: "S", country: "C", zip: "12345" };
/**
 * Deliberately not in order of time: sorted by hour, 12, 8 and 10 become 8, 10 and 12, and houses
 * 3, 1, 2 become the way 1, 2, 3.
 */
const day = [order(3, 12), order(1, 8), order(2, 10)];
// `way` lists the houses in driving order and holds for the route as well as for the pins. A home
// therefore appears twice, as in 5, 1, 2, 3, 5, once at the start and once at the end.
it.each([
  { what: "from the first order to the last", events: day, way: [1, 2, 3] },
  { what: "from home and back", events: day, user: home, way: [5, 1, 2, 3, 5] },
  { what: "from a home that a later sync has stored", events: day, user: { address: home }, way: [5, 1, 2, 3, 5] },
  { what: "without a home that lacks a part", events: day, user: { ...home, zip: "" }, way: [1, 2, 3] },
  {
    what: "without a home that nobody finds",
    events: day,
    user: { ...home, street: "Elsewhere 1" },
    way: [1, 2, 3],
    notice: "Home location address invalid and cannot be plotted",
  },
  {
    what: "past orders that nobody finds",
    events: [...day, order({ street: "Elsewhere 1" }, 9), order({}, 9)],
    way: [1, 2, 3],
    notice: "Location could not be plotted for 2 Work Order(s).",
  },
])("leads $what", async ({ events, user, way, notice }) => {
  const route = vi.spyOn(mapService!.directionsService, "route");
  showMap(events, user);
  await expect.poll(() => route.mock.calls.length).toBe(1);
  const [{ origin, waypoints, destination }] = route.mock.calls[0]!;
  expect([origin, ...waypoints, destination].map(({ lng }: Position) => Math.round(lng))).toEqual(way);
  expect(houses()).toEqual(way);
  expect(notices()).toEqual(notice ? [notice] : []);
  await isFree();
});

it("finds all orders of a busy day, though the service has only so many answers at once", async () => {
  const hours = Array.from({ length: 12 }, (_, index) => index + 6);
  // The cities differ, so that the twelve addresses do too, although all of them lie at house 4.
  showMap(hours.map((hour) => order({ street: "Main Street 4", city: `Hall ${hour}` }, hour)));
  await expect.poll(houses).toEqual(hours.map(() => 4));
  await isFree();
  expect(notices()).toEqual([]);
});

it("says that a day has no work orders where only a postal code is known", async () => {
  showMap([order({ zipcode: "12345" }, 8), { ...order(1, 9), woName: "" }]);
  await expect.poll(notices).toEqual(["There are no work orders assigned for the day"]);
  await isFree();
});

it("drops what it hears of a day that has been left", async () => {
  const { geocoder } = mapService!;
  const answer = geocoder.geocode.bind(geocoder);
  // Questions about house 7 wait here until the test lets them through. No other test uses that
  // house, because `findPlace` remembers what it has found and would not ask the geocoder again.
  const late: (() => void)[] = [];
  vi.spyOn(geocoder, "geocode").mockImplementation((...question) => {
    if (JSON.stringify(question[0]).includes("Street 7")) late.push(() => answer(...question));
    else answer(...question);
  });
  showMap([order(7, 8), order(8, 8, 17)]);
  await expect.poll(() => late.length).toBe(1);
  map.carousel!.setDate(new Date(2026, 5, 17));
  await expect.poll(houses).toEqual([8]);
  for (const tell of late) tell();
  // Nothing is expected to change, so there is nothing to poll for; the pause gives a wrong pin
  // time to appear.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(houses()).toEqual([8]);
  await isFree();
});

it("leaves a calendar alone that was closed meanwhile", async () => {
  // The geocoder stays silent, and the test answers by hand after the calendar is gone. "Elsewhere
  // 1" is asked for again although earlier tests used it, since only found places are remembered.
  const questions = vi.spyOn(mapService!.geocoder, "geocode").mockReturnValue();
  showMap([order({ street: "Elsewhere 1" }, 8)]);
  await expect.poll(() => questions.mock.lastCall).toBeDefined();
  map.carousel!.destroy();
  const [, answer] = questions.mock.lastCall!;
  answer([], "ZERO_RESULTS");
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(notices()).toEqual([]);
  expect(setPrevNextDisabled.mock.lastCall).toEqual([true]);
});

it("draws the day once there is a map, and again when its events may have changed", async () => {
  showMap([]);
  await expect.poll(notices).toHaveLength(1);
  const { api } = map;
  map.carousel!.getViewConfig()!.eventStore!.loadData([order(4, 8)] as never);
  // Without `api` the refresh can't draw, and `lastDate` has to stay null so that the next refresh
  // tries again.
  Object.assign(map, { api: undefined, lastDate: null });
  map.carousel!.refreshEvents();
  await expect.poll(() => map.lastDate).toBeNull();
  map.api = api;
  map.carousel!.refreshEvents();
  await expect.poll(houses).toEqual([4]);
  document.querySelector<HTMLElement>("button.map-marker")!.click();
  const box = document.querySelector(".klor-dpxevent-marker-popup");
  expect(box).not.toBeNull();

  map.lastDate = null; // a sync has ended
  map.carousel!.refreshEvents();
  // While no box is open, the expression yields the old box and polling goes on. It ends only when
  // a new box has taken the old one's place.
  await expect.poll(() => document.querySelector(".klor-dpxevent-marker-popup") ?? box).not.toBe(box);
});

it("opens the boxes of all visits to one place in turn, and closes the last", async () => {
  showMap([order(6, 8), order(6, 10)]);
  await expect.poll(houses).toEqual([6, 6]);
  const pins = document.querySelectorAll<HTMLElement>("button.map-marker");
  const open = () => [...document.querySelectorAll(".dpxevent-popup-top > span")].map((box) => box.textContent);
  // Both pins stand on the same spot, so the same one is tapped three times: it opens "At 10",
  // then "At 8", then nothing.
  const seen = [1, 2, 3].map(() => {
    pins[1]!.click();
    return open();
  });
  expect(seen).toEqual([["At 10"], ["At 8"], []]);
});

it("stays where the technician has moved it, until there is another place to see or they ask for the day", async () => {
  const route = vi.spyOn(mapService!.directionsService, "route");
  // Waits until the route has been asked for `drawn` times in all, then tells where the first pin
  // is on the screen. That value changes when the map is zoomed or moved.
  const placeOfFirst = async (drawn: number) => {
    await expect.poll(() => route.mock.calls.length).toBe(drawn);
    return document.querySelector("button.map-marker")!.getBoundingClientRect().x;
  };
  const drawAnew = (events: CalendarEvent[]) => {
    map.carousel!.getViewConfig()!.eventStore!.loadData(events as never);
    map.lastDate = null; // as after a visit or a sync
    map.carousel!.refreshEvents();
  };
  const moveCloser = () => {
    const [closer] = [...document.querySelectorAll("button")].filter(({ textContent }) => textContent === "+");
    closer!.click();
    return placeOfFirst(route.mock.calls.length);
  };
  showMap([order(1, 8), order(3, 9)]);
  const whole = await placeOfFirst(1);
  const close = await moveCloser();
  expect(close).not.toBe(whole);
  // The second order has a new hour but the same house, so the technician's view is kept.
  drawAnew([order(1, 8), order(3, 10)]);
  expect(await placeOfFirst(2)).toBe(close);
  // House 2 is new, so the map is fitted again. It lies between 1 and 3, which is why the first
  // pin returns to exactly where it was.
  drawAnew([order(1, 8), order(3, 10), order(2, 11)]);
  expect(await placeOfFirst(3)).toBe(whole);
  await moveCloser();
  // The same day in a new `Date` counts as asking for the day, and the view is fitted once more.
  map.carousel!.setDate(new Date(TODAY));
  expect(await placeOfFirst(4)).toBe(whole);
});
