import type {
  Icon,
  InfoBox,
  InfoBoxOptions,
  MapOptions,
  MapService,
  Marker,
  MarkerOptions,
  Place,
  Position,
} from "./map-service.ts";

declare global {
  /** The global that the service's script creates. */
  var google: { maps: GoogleMaps } | undefined;
}

/** The part of the service's interface that the calendar uses. */
export interface GoogleMaps {
  Map: new (ground: HTMLElement, options: object) => GoogleMap;
  Marker: new (options: object) => Shown & Heard;
  OverlayView: (new () => Overlay) & { preventMapHitsAndGesturesFrom(element: HTMLElement): void };
  DirectionsRenderer: new (options: object) => Shown & { setDirections(route: unknown): void };
  Geocoder: new () => { geocode(question: object, answer: GoogleAnswer<GooglePlace[]>): unknown };
  DirectionsService: new () => { route(journey: object, answer: GoogleAnswer<unknown>): unknown };
  LatLng: new (lat: number, lng: number) => object;
  LatLngBounds: new () => { extend(position: Position): unknown };
  Point: new (x: number, y: number) => object;
  event: { trigger(target: object, event: string): void; clearInstanceListeners(target: object): void };
  /** Missing in older versions, which load everything at once. */
  importLibrary?(name: string): Promise<unknown>;
}

interface Heard {
  addListener(event: string, listener: () => void): unknown;
}

interface Shown {
  setMap(map: GoogleMap | null): void;
}

interface GoogleMap extends Heard {
  fitBounds(bounds: object, padding: object): void;
  panBy(x: number, y: number): void;
  getDiv(): HTMLElement;
}

interface Overlay extends Shown {
  getPanes(): { floatPane: Element } | null | undefined;
  getProjection(): { fromLatLngToDivPixel(position: object): { x: number; y: number } | null };
  onAdd(): void;
  draw(): void;
  onRemove(): void;
}

type GoogleAnswer<Result> = (result: Result | null, status: string) => void;

interface GooglePlace {
  formatted_address: string;
  geometry: { location: { lat(): number; lng(): number } };
}

/** Pixels to keep free around the places in sight. There are more at the top, since pins are above their place. */
const MARGIN = { left: 60, right: 60, top: 90, bottom: 50 };
/** Degrees to show around each place, so that a technician with a single visit sees the streets around it. */
const SURROUNDINGS = 0.005;
/** Milliseconds until a refused question is repeated: the service finds some ten places at once, and then one a second. */
const REST = 1000;
const TRIES = 10;
/** Pixels between an info box and the edge of the map. */
const GAP = 8;

/** Loads the libraries that newer versions of the service load only on demand. */
export async function loadGoogleMaps({ maps }: { maps: GoogleMaps }): Promise<MapService> {
  await Promise.all(["maps", "marker", "geocoding", "routes"].map((name) => maps.importLibrary?.(name)));
  return speakTo(maps);
}

function speakTo(maps: GoogleMaps): MapService {
  const [geocoder, directions] = [new maps.Geocoder(), new maps.DirectionsService()];
  const Box = boxesOn(maps);
  return {
    createMap: (ground, options) => createMap(maps, ground, options),
    notify: (map, event) => maps.event.trigger(map, event),
    onTap: (map, listener) => void (map as GoogleMap).addListener("click", listener),
    fitTo(map, positions) {
      const bounds = new maps.LatLngBounds();
      for (const { lat, lng } of positions) {
        for (const way of [-SURROUNDINGS, SURROUNDINGS]) bounds.extend({ lat: lat + way, lng: lng + way });
      }
      (map as GoogleMap).fitBounds(bounds, MARGIN);
    },
    createMarker: (map, options) => new Pin(maps, map as GoogleMap, options),
    createInfoBox: (options) => new Box(options),
    createRouteRenderer(map, { suppressMarkers }) {
      const renderer = new maps.DirectionsRenderer({ map, suppressMarkers, preserveViewport: true });
      return { draw: (route) => renderer.setDirections(route), remove: () => renderer.setMap(null) };
    },
    geocoder: {
      geocode(question, answer) {
        const ask = (triesLeft: number): void => {
          const take: GoogleAnswer<GooglePlace[]> = (found, status) => {
            if (status === "OVER_QUERY_LIMIT" && triesLeft > 0) setTimeout(ask, REST, triesLeft - 1);
            else answer((found ?? []).map(placeOf), status);
          };
          hush(geocoder.geocode(question, take));
        };
        ask(TRIES);
      },
    },
    directionsService: {
      route({ waypoints, ...journey }, answer) {
        const stops = waypoints.map((location) => ({ location, stopover: true }));
        hush(directions.route({ ...journey, waypoints: stops }, answer));
      },
    },
  };
}

/** Ignores the promise that the service returns besides calling back: it is rejected if nothing was found. */
function hush(outcome: unknown): void {
  Promise.resolve(outcome).catch(() => {});
}

function placeOf({ formatted_address, geometry: { location } }: GooglePlace): Place {
  return { formattedAddress: formatted_address, position: { lat: location.lat(), lng: location.lng() } };
}

function createMap(maps: GoogleMaps, ground: HTMLElement, options: MapOptions): GoogleMap {
  const { zoom, minimumZoom: minZoom, centre: center, fullScreenControl: fullscreenControl } = options;
  const place = document.createElement("div");
  place.style.height = "100%"; // the service changes the position of its element, which would then lose its size
  ground.append(place);
  return new maps.Map(place, { zoom, minZoom, center, fullscreenControl, mapTypeId: "roadmap" });
}

class Pin implements Marker {
  readonly position: Position;
  readonly #marker: Shown & Heard;

  constructor(
    private readonly maps: GoogleMaps,
    readonly map: GoogleMap,
    { position, icon, title }: MarkerOptions,
  ) {
    this.position = position;
    this.#marker = new maps.Marker({ map, position, icon: this.#draw(icon), title });
  }

  #draw({ address: url, anchor: [x, y] }: Icon): object {
    return { url, anchor: new this.maps.Point(x, y) };
  }

  onTap(listener: () => void): void {
    this.#marker.addListener("click", listener);
  }

  remove(): void {
    this.#marker.setMap(null);
    this.maps.event.clearInstanceListeners(this.#marker);
  }
}

/**
 * Creates the class of our info boxes, since the service's own can't be given our look. Its base class exists only once the
 * service's script is loaded.
 */
function boxesOn(maps: GoogleMaps): new (options: InfoBoxOptions) => InfoBox {
  return class extends maps.OverlayView implements InfoBox {
    readonly #element = document.createElement("div");
    readonly #offset: InfoBoxOptions["pixelOffset"];
    #pin?: Pin;
    #isInView = false;

    constructor({ content, styleClass, pixelOffset }: InfoBoxOptions) {
      super();
      this.#offset = pixelOffset;
      this.#element.className = styleClass;
      this.#element.style.position = "absolute";
      this.#element.append(content);
      maps.OverlayView.preventMapHitsAndGesturesFrom(this.#element);
    }

    get isOpen(): boolean {
      return this.#pin !== undefined;
    }

    open(marker: Marker): void {
      this.#pin = marker as Pin;
      this.#isInView = false;
      this.setMap(this.#pin.map);
    }

    close(): void {
      this.#pin = undefined;
      this.setMap(null);
    }

    override onAdd(): void {
      this.getPanes()!.floatPane.append(this.#element);
    }

    override draw(): void {
      if (!this.#pin) return; // closed before it was drawn
      const { lat, lng } = this.#pin.position;
      const place = this.getProjection().fromLatLngToDivPixel(new maps.LatLng(lat, lng));
      if (!place) return;
      const [left, top] = this.#offset;
      Object.assign(this.#element.style, { left: `${place.x + left}px`, top: `${place.y + top}px` });
      if (!this.#isInView) this.#bringIntoView(this.#pin.map);
    }

    override onRemove(): void {
      this.#element.remove();
    }

    /** Moves the map until the whole box is in sight. */
    #bringIntoView(map: GoogleMap): void {
      this.#isInView = true;
      const [box, ground] = [this.#element.getBoundingClientRect(), map.getDiv().getBoundingClientRect()];
      const beyond = Math.max(0, box.right + GAP - ground.right);
      const x = beyond || Math.min(0, box.left - GAP - ground.left);
      const y = Math.min(0, box.top - GAP - ground.top);
      if (x || y) map.panBy(x, y);
    }
  };
}
