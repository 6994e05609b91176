import { KLOR } from "#lib/utils";
import { findConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import {
  type CalendarMap,
  closeInfoBoxes,
  type Stop,
} from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/events/map-object";
import type {
  Marker,
  RouteRenderer,
  ServiceMap,
} from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/map/map-service";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";
import type { EventsPluginOptions } from "#toolkit/calendar/events/events-plugin";
import { translateWords } from "#toolkit/core/texts";
import { CalendarCard, type CardOptions } from "./calendar-card.ts";
import { loadMapService } from "./map-script.ts";

/** Shows a day's work orders on a map. All parts of the calendar that draw on the map share this object. */
export class MapCard extends CalendarCard implements CalendarMap {
  api?: ServiceMap;
  markers: Stop[] = [];
  directions?: RouteRenderer;
  here?: Marker;
  lastDate?: Date | null;
  plot?: object;
  /** Holds the map, or the text that says why there is none. */
  readonly #ground = Object.assign(document.createElement("div"), { className: "dpxevent-map x-empty-text" });

  constructor(options: CardOptions) {
    super("map", options);
    this.carousel.element.append(this.#ground);
    this.carousel.on("datechange", () => this.carousel.refreshEvents());
    this.carousel.on("resize", () => this.#fit());
  }

  protected override __barOptions(): EventsPluginOptions {
    // a hidden map has nothing drawn on it: that is done when somebody chooses it
    return { ...super.__barOptions(), getMap: () => (this.container.isHidden() ? undefined : this) };
  }

  /** Has the day drawn again, since its events may have changed. */
  override fill(events: CalendarEvent[]): void {
    this.lastDate = null;
    super.fill(events);
  }

  /** Creates the map, or says why there is none. */
  async load(): Promise<void> {
    if (!(await findConnection())) {
      return this.#tell("Cannot connect to the internet, maps will have limited functionality.");
    }
    try {
      await loadMapService();
      this.#create();
    } catch (error) {
      KLOR.getLoggingService().getLogger("CALENDAR").error(`There is no map: ${error}`);
      this.#tell("Failed to load map script, maps will not work.");
    }
  }

  #create(): void {
    if (this.carousel.isDestroyed) return;
    if (!this.api) {
      this.#ground.className = "dpxevent-map";
      this.#ground.textContent = "";
      this.api = mapService!.createMap(this.#ground, {
        zoom: 2,
        minimumZoom: 2,
        centre: { lat: 77.3, lng: 0 },
        mapType: "road",
        fullScreenControl: false,
      });
      mapService!.onTap(this.api, () => closeInfoBoxes(this));
      this.lastDate = null; // the day was drawn without a map
      this.carousel.refreshEvents();
    }
    this.#fit();
  }

  #fit(): void {
    if (!this.api) return;
    mapService!.notify(this.api, "bounds_changed");
    mapService!.notify(this.api, "resize");
  }

  /** Shows a notice if the map's card is on screen, and a lasting text in place of a missing map. */
  #tell(english: string): void {
    const text = translateWords(english);
    if (!this.container.isHidden()) KLOR.Msg.toast({ text });
    if (!this.api) this.#ground.textContent = text;
  }
}
