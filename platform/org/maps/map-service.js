// The map service in one script, for the demonstration: it draws the land, finds addresses, and finds the way from one to the
// next. It has the same functions and options as the real service, and rejects any others.
/** @import { Position } from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/map/map-service" */
/** @import { Land, Spot } from "#org/maps/maps" */
/** @typedef {{ formatted_address: string, geometry: { location: { lat(): number, lng(): number } } }} Place */
/** @typedef {{ location: Position, stopover?: boolean }} Stop */
{
  /** @type {Land} */
  const land = /** @type {*} */ (globalThis).mappedLand;

  /** Milliseconds until an answer arrives. */
  const DELAY = 30;
  const CLOSEST = 17;
  const MOST_STOPS = 25;
  /** How many places the service finds at once. After that, it finds one more each second. */
  const MOST_PLACES = 10;
  const STYLE = `
    .map-land { position: absolute; inset: 0; width: 100%; height: 100%; background: #eceee8; touch-action: none; cursor: grab }
    .map-land path { fill: none; stroke-linejoin: round; stroke-linecap: round }
    .map-land text { font: 500 15px "Public Sans", sans-serif; text-anchor: middle; paint-order: stroke; stroke: #fff8; stroke-width: 3px }
    .map-marker { position: absolute; padding: 0; border: 0; background: none; cursor: pointer }
    .map-marker img { display: block }
    .map-boxes { position: absolute; top: 0; left: 0; z-index: 1 }
    .map-zoom { position: absolute; right: 12px; bottom: 12px; display: grid; gap: 4px }
    .map-zoom button { width: 48px; height: 48px; border: 1px solid #6d7a8c; border-radius: 8px; background: #fff; color: #0f1b2a; font: 600 24px "Public Sans", sans-serif }
  `;

  /** Returns parts of the world's width, counted from its north-western corner. @param {Position} position */
  const toWorld = ({ lat, lng }) => {
    const sine = Math.sin((lat * Math.PI) / 180);
    return { x: lng / 360 + 0.5, y: 0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI) };
  };
  /** @param {Spot} spot @returns {Position} */
  const toPosition = ([lat, lng]) => ({ lat, lng });

  /** @param {object} given @param {string[]} known */
  function check(given, ...known) {
    const unknown = Object.keys(given).find((name) => !known.includes(name));
    if (unknown) throw new Error(`InvalidValueError: unknown property ${unknown}`);
  }

  class LatLng {
    /** @param {number} lat @param {number} lng */
    constructor(lat, lng) {
      this.lat = () => lat;
      this.lng = () => lng;
    }
  }

  class LatLngBounds {
    /** @type {Position[]} */
    corners = [];

    /** @param {Position} position */
    extend(position) {
      check(position, "lat", "lng");
      this.corners.push(position);
      return this;
    }
  }

  class Point {
    /** @param {number} x @param {number} y */
    constructor(x, y) {
      this.x = x;
      this.y = y;
    }
  }

  class LandMap {
    /** @type {Set<{ draw(): void }>} */
    things = new Set();
    /** @type {(() => void)[]} */
    #listeners = [];

    /** @param {HTMLElement} element @param {{ zoom: number, minZoom: number, center: Position }} options */
    constructor(element, options) {
      check(options, "zoom", "minZoom", "center", "mapTypeId", "fullscreenControl");
      this.element = element;
      Object.assign(element.style, { position: "relative", overflow: "hidden" });
      this.zoom = options.zoom;
      this.minimumZoom = options.minZoom;
      this.centre = toWorld(options.center);
      element.innerHTML = `<style>${STYLE}</style><svg class="map-land" role="img" aria-label="Map"></svg>
        <div class="map-zoom"><button type="button" aria-label="Zoom in">+</button><button type="button" aria-label="Zoom out">−</button></div>`;
      this.land = /** @type {SVGElement} */ (element.querySelector(".map-land"));
      this.boxes = Object.assign(document.createElement("div"), { className: "map-boxes" });
      element.append(this.boxes);
      const [closer, further] = element.querySelectorAll("button");
      closer?.addEventListener("click", () => this.move({ zoom: 1 }));
      further?.addEventListener("click", () => this.move({ zoom: -1 }));
      this.#followFingers();
      this.draw();
    }

    get scale() {
      return 256 * 2 ** this.zoom;
    }

    /** Returns where the position is on the screen, in pixels. @param {Position} position */
    toScreen(position) {
      const { x, y } = toWorld(position);
      const { clientWidth, clientHeight } = this.element;
      return {
        x: (x - this.centre.x) * this.scale + clientWidth / 2,
        y: (y - this.centre.y) * this.scale + clientHeight / 2,
      };
    }

    /** @param {{ x?: number, y?: number, zoom?: number }} way pixels to the right and down, and steps closer */
    move({ x = 0, y = 0, zoom = 0 }) {
      this.centre = { x: this.centre.x + x / this.scale, y: this.centre.y + y / this.scale };
      this.zoom = Math.min(CLOSEST, Math.max(this.minimumZoom, this.zoom + zoom));
      this.draw();
    }

    /** @param {number} x @param {number} y */
    panBy(x, y) {
      this.move({ x, y });
    }

    getDiv() {
      return this.element;
    }

    /** @param {LatLngBounds} bounds @param {Record<"left" | "right" | "top" | "bottom", number>} padding */
    fitBounds({ corners }, padding) {
      const spots = corners.map(toWorld);
      const [xs, ys] = [spots.map(({ x }) => x), spots.map(({ y }) => y)];
      const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
      const { clientWidth, clientHeight } = this.element;
      const width = Math.max(1, clientWidth - padding.left - padding.right) / Math.max(right - left, 1e-9);
      const height = Math.max(1, clientHeight - padding.top - padding.bottom) / Math.max(bottom - top, 1e-9);
      this.zoom = Math.max(this.minimumZoom, Math.min(CLOSEST - 1, Math.log2(Math.min(width, height) / 256)));
      const shift = (padding.bottom - padding.top) / 2 / this.scale;
      this.centre = { x: (left + right) / 2, y: (top + bottom) / 2 + shift };
      this.draw();
    }

    /** @param {"click"} _event @param {() => void} listener */
    addListener(_event, listener) {
      this.#listeners.push(listener);
    }

    draw() {
      this.land.innerHTML = drawLand((spot) => this.toScreen(toPosition(spot)), this.zoom);
      for (const thing of this.things) thing.draw();
    }

    /** One finger moves the map, two zoom it. */
    #followFingers() {
      /** @type {Map<number, { x: number, y: number }>} */
      const fingers = new Map();
      let hasMoved = false;
      const spread = () => {
        const [first, second] = fingers.values();
        return first && second ? Math.hypot(first.x - second.x, first.y - second.y) : 0;
      };
      this.land.addEventListener("pointerdown", ({ pointerId, clientX: x, clientY: y }) => {
        hasMoved = fingers.size > 0;
        fingers.set(pointerId, { x, y });
        this.land.setPointerCapture(pointerId);
      });
      this.land.addEventListener("pointermove", ({ pointerId, clientX: x, clientY: y }) => {
        const before = fingers.get(pointerId);
        if (!before || (!hasMoved && Math.hypot(x - before.x, y - before.y) < 8)) return;
        hasMoved = true;
        const distance = spread();
        fingers.set(pointerId, { x, y });
        this.move({
          x: (before.x - x) / fingers.size,
          y: (before.y - y) / fingers.size,
          zoom: distance ? Math.log2(spread() / distance) : 0,
        });
      });
      for (const end of ["pointerup", "pointercancel"]) {
        this.land.addEventListener(end, (event) => {
          fingers.delete(/** @type {PointerEvent} */ (event).pointerId);
          if (end === "pointerup" && !hasMoved) for (const listener of this.#listeners) listener();
        });
      }
      const turn = (/** @type {WheelEvent} */ event) => {
        event.preventDefault();
        this.move({ zoom: -event.deltaY / 400 });
      };
      this.land.addEventListener("wheel", turn, { passive: false });
    }
  }

  /** @param {(spot: Spot) => { x: number, y: number }} toScreen @param {number} zoom */
  function drawLand(toScreen, zoom) {
    const line = (/** @type {Spot[]} */ spots) =>
      `M${spots.map((spot) => Object.values(toScreen(spot)).map(Math.round).join(" ")).join("L")}`;
    const wide = Math.max(1, Math.min(16, 2 ** (zoom - 11)));
    const path = (/** @type {string} */ way, /** @type {string} */ colour, /** @type {number} */ width) =>
      `<path d="${way}" stroke="${colour}" stroke-width="${width}"/>`;
    const area = (/** @type {Spot[]} */ spots, /** @type {string} */ colour) =>
      `<path d="${line(spots)}Z" style="fill:${colour}"/>`;
    const label = (/** @type {string} */ text, /** @type {Spot} */ spot, /** @type {string} */ look) => {
      const { x, y } = toScreen(spot);
      return `<text x="${x}" y="${y}" style="${look}">${text}</text>`;
    };
    const ways = [...land.streets.map(({ line: spots }) => spots), ...land.lanes];
    const streets = zoom > 11 ? ways.map((spots) => path(line(spots), "#fff", wide / 1.6)) : [];
    const names = zoom > 13 ? land.parks.map(({ name, at }) => label(name, at, "fill:#47663a")) : [];
    return [
      ...land.parks.map(({ edge }) => area(edge, "#cfe0c3")),
      ...land.water.map(({ shore }) => area(shore, "#b9d5e6")),
      ...streets,
      ...land.roads.map((road) => path(line(road), "#d9c48c", wide + 3)),
      ...land.roads.map((road) => path(line(road), "#fbe9b5", wide)),
      ...names,
      ...(zoom > 9 ? land.water.map(({ name, at }) => label(name, at, "fill:#3d6a86")) : []),
      ...(zoom > 7
        ? Object.entries(land.towns).map(([name, at]) => label(name, at, "font-weight:700;font-size:20px"))
        : []),
    ].join("");
  }

  class Marker {
    /** @param {{ map: LandMap, position: Position, icon: { url: string, anchor: Point }, title?: string }} options */
    constructor(options) {
      check(options, "map", "position", "icon", "title");
      check(options.icon, "url", "anchor");
      const { map, position, icon, title } = options;
      this.map = map;
      this.position = position;
      this.anchor = icon.anchor;
      this.element = document.createElement(title ? "button" : "div");
      this.element.className = "map-marker";
      if (title) this.element.ariaLabel = title;
      this.element.append(Object.assign(new Image(), { src: icon.url, alt: "", draggable: false }));
      map.element.append(this.element);
      map.things.add(this);
      this.draw();
    }

    draw() {
      const { x, y } = this.map.toScreen(this.position);
      Object.assign(this.element.style, { left: `${x - this.anchor.x}px`, top: `${y - this.anchor.y}px` });
    }

    /** @param {"click"} event @param {() => void} listener */
    addListener(event, listener) {
      this.element.addEventListener(event, listener);
    }

    /** @param {null} _map */
    setMap(_map) {
      this.map.things.delete(this);
      this.element.remove();
    }
  }

  /** The base class of what others draw on a map. */
  class OverlayView {
    /** @type {LandMap | null} */
    #map = null;

    /** @param {HTMLElement} _element an element above the map, which never gets touches there */
    static preventMapHitsAndGesturesFrom(_element) {}

    /** @param {LandMap | null} map */
    setMap(map) {
      const old = this.#map;
      this.#map = map;
      if (old) {
        old.things.delete(this);
        this.onRemove();
      }
      if (map) {
        this.onAdd();
        map.things.add(this);
        this.draw();
      }
    }

    getPanes() {
      return this.#map && { floatPane: this.#map.boxes };
    }

    getProjection() {
      const map = /** @type {LandMap} */ (this.#map);
      return {
        fromLatLngToDivPixel: (/** @type {LatLng} */ place) => map.toScreen({ lat: place.lat(), lng: place.lng() }),
      };
    }

    onAdd() {}
    draw() {}
    onRemove() {}
  }

  class DirectionsRenderer {
    /** @type {Position[]} */
    #way = [];

    /** @param {{ map: LandMap }} options */
    constructor(options) {
      check(options, "map", "suppressMarkers", "preserveViewport");
      this.map = options.map;
      this.element = document.createElementNS("http://www.w3.org/2000/svg", "svg");
      this.element.style.cssText = "position: absolute; inset: 0; width: 100%; height: 100%; pointer-events: none";
      this.map.land.after(this.element);
      this.map.things.add(this);
    }

    /** @param {{ way: Position[] }} route */
    setDirections({ way }) {
      this.#way = way;
      this.draw();
    }

    draw() {
      const points = this.#way.map((position) => Object.values(this.map.toScreen(position)).join(" ")).join(",");
      const line = (/** @type {string} */ colour, /** @type {number} */ width) =>
        `<polyline points="${points}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linejoin="round"/>`;
      this.element.innerHTML = line("#fff", 10) + line("#0a4a9e", 6);
    }

    /** @param {null} _map */
    setMap(_map) {
      this.map.things.delete(this);
      this.element.remove();
    }
  }

  /** Every house of the land. */
  const houses = land.streets.flatMap(({ name, town, last, line }) =>
    Array.from({ length: last }, (_, index) => ({
      formatted_address: `${name} ${index + 1}, ${town}`,
      geometry: { location: along(line, (index + 1) / last) },
    })),
  );

  /** @param {Spot[]} line @param {number} part */
  function along(line, part) {
    const legs = line.length - 1;
    const leg = Math.min(legs - 1, Math.floor(part * legs));
    const [[fromLat, fromLng], [toLat, toLng]] = /** @type {[Spot, Spot]} */ (line.slice(leg, leg + 2));
    const rest = part * legs - leg;
    return new LatLng(fromLat + (toLat - fromLat) * rest, fromLng + (toLng - fromLng) * rest);
  }

  /** @param {string} address @returns {Place[]} */
  function findAddress(address) {
    const entrance = Object.entries(land.entrances).find(([name]) => address.startsWith(`${name}\n`));
    if (entrance) return [{ formatted_address: address, geometry: { location: new LatLng(...entrance[1]) } }];
    const fits = houses.filter(({ formatted_address }) => {
      const [house = ""] = formatted_address.split(",");
      return new RegExp(`(^|\\n)${house}(?!\\d)`).test(address);
    });
    const townOf = (/** @type {Place} */ { formatted_address }) => formatted_address.replace(/.* /, "");
    const inTown = fits.filter((place) => address.includes(townOf(place)));
    return inTown.length > 0 ? inTown : fits;
  }

  /** @param {Position} position @returns {Place[]} */
  function findNearest({ lat, lng }) {
    const distance = (/** @type {Place} */ { geometry: { location } }) =>
      Math.hypot(location.lat() - lat, (location.lng() - lng) / 2);
    const nearest = houses.reduce((best, house) => (distance(house) < distance(best) ? house : best));
    return distance(nearest) < 0.2 ? [nearest] : [];
  }

  /**
   * Calls back, and also returns a promise, which is rejected for any status but "OK".
   * @template Result @param {(result: Result | null, status: string) => void} answer @param {Result | null} result @param {string} status
   * @returns {Promise<unknown>}
   */
  function reply(answer, result, status) {
    return new Promise((resolve, reject) => {
      setTimeout(() => {
        answer(result, status);
        if (status === "OK") resolve(result);
        else reject(new Error(status));
      }, DELAY);
    });
  }

  class Geocoder {
    #allowance = MOST_PLACES;
    #last = Date.now();

    /** @param {{ address: string } | { location: Position }} question @param {(places: Place[] | null, status: string) => void} answer */
    geocode(question, answer) {
      check(question, "address", "location");
      const now = Date.now();
      this.#allowance = Math.min(MOST_PLACES, this.#allowance + (now - this.#last) / 1000);
      this.#last = now;
      if (this.#allowance < 1) return reply(answer, null, "OVER_QUERY_LIMIT");
      this.#allowance--;
      const places = "address" in question ? findAddress(question.address) : findNearest(question.location);
      return reply(answer, places, places.length > 0 ? "OK" : "ZERO_RESULTS");
    }
  }

  class DirectionsService {
    /** @param {{ origin: Position, destination: Position, waypoints: Stop[] }} journey @param {(route: unknown, status: string) => void} answer */
    route(journey, answer) {
      check(journey, "origin", "destination", "waypoints", "optimizeWaypoints", "travelMode");
      for (const waypoint of journey.waypoints) check(waypoint, "location", "stopover");
      const { origin, waypoints, destination } = journey;
      if (waypoints.length > MOST_STOPS) return reply(answer, null, "MAX_WAYPOINTS_EXCEEDED");
      const stops = [origin, ...waypoints.map(({ location }) => location), destination];
      const way = stops.flatMap((stop, index) => {
        const next = stops[index + 1];
        // most places are a little off the street
        const bend = next && {
          lat: stop.lat + (next.lat - stop.lat) * 0.7,
          lng: stop.lng + (next.lng - stop.lng) * 0.4,
        };
        return bend ? [stop, bend] : [stop];
      });
      return reply(answer, { way }, "OK");
    }
  }

  const event = {
    /** @param {object} target */
    trigger(target) {
      if (target instanceof LandMap) target.draw();
    },
    clearInstanceListeners() {},
  };
  const places = { LatLng, LatLngBounds, Point };
  const maps = { Map: LandMap, Marker, OverlayView, DirectionsRenderer, Geocoder, DirectionsService, event, ...places };
  Object.assign(globalThis, { google: { maps } });
}
