import { KLOR } from "#lib/utils";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { SystemData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { findConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import type { CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import { translateWords } from "#toolkit/core/texts";
import { type CalendarMap, clearMap, closeInfoBoxes, type Stop } from "../events/map-object.ts";
import { addressText, homeAddress } from "./addresses.ts";
import { icons } from "./icons.ts";
import type { Marker, Position } from "./map-service.ts";
import { describeOrder } from "./order-box.ts";
import { findPlace, findRoute } from "./questions.ts";

/** Places the box above its pin, so that the pin stays in sight. */
const BOX_OFFSET: [number, number] = [-175, -250];
/**
 * Milliseconds for which the box stays open after a tap on one of its buttons, so that the technician sees the button react.
 */
const BOX_CLOSING = 500;

/**
 * Draws the route of one day. Answers of the map service are ignored once another day is being drawn or the calendar has been
 * closed.
 */
export class DayPlot {
  /** The work order whose box was open. The box is opened again, so that a sync in the background doesn't close it. */
  readonly #read: unknown;
  readonly #date: Date | null | undefined;

  constructor(
    private readonly map: CalendarMap,
    private readonly showDetails: (order: CalendarEventRecord) => void,
  ) {
    map.plot = this;
    this.#date = map.lastDate;
    const open = map.markers.find(({ info }) => info?.isOpen);
    this.#read = open?.record?.get("id") ?? null;
  }

  get #isOver(): boolean {
    const { plot, carousel } = this.map;
    return plot !== this || carousel?.isDestroyed === true;
  }

  /** Nobody can switch to another day until the addresses of the work orders have been found. */
  async draw(orders: CalendarEventRecord[]): Promise<void> {
    this.map.container?.setPrevNextDisabled(true);
    try {
      await this.#draw(orders);
    } catch (error) {
      KLOR.getLoggingService().getLogger("CALENDAR").error(`The map service has failed: ${error}`);
    } finally {
      if (!this.#isOver) this.map.container?.setPrevNextDisabled(false);
    }
  }

  async #draw(orders: CalendarEventRecord[]): Promise<void> {
    const isConnected = await findConnection();
    if (this.#isOver) return;
    if (!isConnected || !this.map.api) this.map.lastDate = null; // the map is drawn again when it is next shown
    if (isConnected && !this.map.api) return;
    clearMap(this.map);
    if (!isConnected) return tell("Cannot connect to the internet, maps will have limited functionality.");
    void this.#markPosition();
    if (orders.length === 0) return tell("There are no work orders assigned for the day");

    mapService!.notify(this.map.api!, "resize");
    const findings = await Promise.all(orders.map((order) => this.#addOrder(order)));
    if (this.#isOver) return;
    const missing = findings.filter((isFound) => !isFound).length;
    if (missing > 0) tell("Location could not be plotted for {count} Work Order(s).", missing);
    void this.#drawWay();
  }

  async #addOrder(record: CalendarEventRecord): Promise<boolean> {
    const place = await findPlace({ address: addressText(record.get("address") ?? {}) });
    if (!place || this.#isOver) return false;
    const { position } = place;
    const marker = this.#mark(position, "workOrder", String(record.get("title")));
    const andClose = () => setTimeout(() => info.close(), BOX_CLOSING);
    const content = describeOrder(record, {
      showDetails: () => {
        this.showDetails(record);
        andClose();
      },
      showDirections: () => {
        void Facade.createGEORequest().execute({ latitude: `${position.lat}`, longitude: `${position.lng}` });
        andClose();
      },
    });
    const styleClass = "klor-dpxevent-marker-popup";
    const info = mapService!.createInfoBox({ content, styleClass, closeBox: false, pixelOffset: BOX_OFFSET });
    const stop = { marker, record, info };
    marker.onTap(() => this.#openBox(stop));
    this.map.markers.push(stop);
    return true;
  }

  /**
   * A second tap closes the box. If there are several visits to the same place, each tap opens the box of the next one, and the
   * last tap closes it.
   */
  #openBox(stop: Stop): void {
    const { lat, lng } = stop.marker.position;
    const isHere = ({ info, marker: { position } }: Stop) => info && position.lat === lat && position.lng === lng;
    const here = this.map.markers.filter(isHere);
    const place = here.indexOf(stop);
    const inTurn = [...here.slice(place), ...here.slice(0, place)];
    const next = inTurn[inTurn.findIndex(({ info }) => info!.isOpen) + 1];
    closeInfoBoxes(this.map);
    if (next) next.info!.open(next.marker);
  }

  /**
   * Draws the route from home to each work order and back. Without a home address, it leads from the first work order to the
   * last.
   */
  async #drawWay(): Promise<void> {
    const home = await this.#findHome();
    if (this.#isOver) return;
    const { map } = this;
    const startOf = ({ record }: Stop) => (record!.get("start") as Date).getTime();
    map.markers.sort((a, b) => startOf(a) - startOf(b));
    if (home)
      map.markers = [{ marker: this.#mark(home, "home") }, ...map.markers, { marker: this.#mark(home, "home") }];

    const positions = map.markers.map(({ marker }) => marker.position);
    if (positions.length > 0) this.#showWhole(positions);
    const read = map.markers.find(({ record }) => record && record.get("id") === this.#read);
    if (read) read.info!.open(read.marker);
    if (positions.length < 2) return;
    const route = await findRoute(positions);
    if (this.#isOver) return;
    if (!route) return tell("Unable to render directions on the map.");
    map.directions = mapService!.createRouteRenderer(map.api!, { suppressMarkers: true });
    map.directions.draw(route);
  }

  /**
   * Zooms to all positions, unless the map has done so before: it is drawn again after each visit and sync, and has to stay
   * where the technician has moved it.
   */
  #showWhole(positions: Position[]): void {
    const { map } = this;
    const places = positions.map(({ lat, lng }) => `${lat} ${lng}`);
    const whole = { date: this.#date, places: places.toSorted().join() };
    if (whole.date === map.whole?.date && whole.places === map.whole?.places) return;
    map.whole = whole;
    mapService!.fitTo(map.api!, positions);
  }

  async #findHome(): Promise<Position | undefined> {
    const address = homeAddress(SystemData.getUserInfo());
    if (!address) return undefined;
    const place = await findPlace({ address });
    const isPlace = place && (await findPlace({ location: place.position }));
    if (isPlace) return place.position;
    if (!this.#isOver) tell("Home location address invalid and cannot be plotted");
    return undefined;
  }

  /** Marks the device's position at the nearest known address, which is on a road. */
  async #markPosition(): Promise<void> {
    const location = await findDevice();
    const nearest = location && (await findPlace({ location }));
    const place = nearest && (await findPlace({ address: nearest.formattedAddress }));
    if (place && !this.#isOver) this.map.here = this.#mark(place.position, "here");
  }

  #mark(position: Position, icon: keyof typeof icons, title = ""): Marker {
    return mapService!.createMarker(this.map.api!, { position, icon: icons[icon], title });
  }
}

async function findDevice(): Promise<Position | undefined> {
  try {
    const { data } = await Facade.createLocationTrackingRequest().execute();
    const { lat, lng } = KLOR.toObject<{ location: Record<keyof Position, string> }>(data).location;
    return { lat: Number(lat), lng: Number(lng) };
  } catch {
    KLOR.getLoggingService().getLogger("CALENDAR").info("unable to find current location");
    return undefined;
  }
}

function tell(text: string, count = 0): void {
  KLOR.Msg.toast({ text: translateWords(text).replace("{count}", String(count)) });
}
