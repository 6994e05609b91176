// A map service in one script, for the demonstration: draws the land, finds its addresses and leads from one to the next.
/** @import { Icon, InfoBoxOptions, Journey, MapOptions, MarkerOptions, Place, Position } from "#modules/com.tarvonel.client.ui.components.largemodern.calendar/src/map/map-service" */
/** @import { Land, Spot } from "#org/maps/maps" */
{
  /** @type {Land} */
  const land = /** @type {*} */ (globalThis).mappedLand;

  /** Milliseconds until an answer comes. */
  const DELAY = 30;
  const CLOSEST = 17;
  /** Pixels around what has to be in sight; pins stand above their place. */
  const MARGIN = { x: 60, top: 90, bottom: 50 };
  const MOST_STOPS = 25;
  const STYLE = `
    .map-land { position: absolute; inset: 0; width: 100%; height: 100%; background: #eceee8; touch-action: none; cursor: grab }
    .map-land path { fill: none; stroke-linejoin: round; stroke-linecap: round }
    .map-land text { font: 500 15px "Public Sans", sans-serif; text-anchor: middle; paint-order: stroke; stroke: #fff8; stroke-width: 3px }
    .map-marker { position: absolute; padding: 0; border: 0; background: none; cursor: pointer }
    .map-marker img { display: block }
    .map-box { position: absolute; z-index: 1 }
    .map-zoom { position: absolute; right: 12px; bottom: 12px; display: grid; gap: 4px }
    .map-zoom button { width: 48px; height: 48px; border: 1px solid #6d7a8c; border-radius: 8px; background: #fff; color: #0f1b2a; font: 600 24px "Public Sans", sans-serif }
  `;

  /** @param {Position} position in parts of the world's width, from its north-western corner */
  const toWorld = ({ lat, lng }) => {
    const sine = Math.sin((lat * Math.PI) / 180);
    return { x: lng / 360 + 0.5, y: 0.5 - Math.log((1 + sine) / (1 - sine)) / (4 * Math.PI) };
  };
  /** @param {Spot} spot @returns {Position} */
  const toPosition = ([lat, lng]) => ({ lat, lng });

  class LandMap {
    /** @type {Set<{ place(): void }>} */
    things = new Set();
    /** @type {(() => void)[]} */
    #listeners = [];
    /** @type {Position[]} */
    #wanted = [];

    /** @param {HTMLElement} element @param {MapOptions} options */
    constructor(element, { zoom, minimumZoom, centre }) {
      this.element = element;
      this.zoom = zoom;
      this.minimumZoom = minimumZoom;
      this.centre = toWorld(centre);
      element.innerHTML = `<style>${STYLE}</style><svg class="map-land" role="img" aria-label="Map"></svg>
        <div class="map-zoom"><button type="button" aria-label="Zoom in">+</button><button type="button" aria-label="Zoom out">−</button></div>`;
      this.land = /** @type {SVGElement} */ (element.querySelector(".map-land"));
      const [closer, further] = element.querySelectorAll("button");
      closer?.addEventListener("click", () => this.move({ zoom: 1 }));
      further?.addEventListener("click", () => this.move({ zoom: -1 }));
      this.#followFingers();
      this.draw();
    }

    get scale() {
      return 256 * 2 ** this.zoom;
    }

    /** @param {Position} position where it stands on the screen, in pixels */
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
      this.#wanted = [];
      this.draw();
    }

    /** @param {Position[]} positions */
    fitTo(positions) {
      this.#wanted = positions;
      const spots = positions.map(toWorld);
      const [xs, ys] = [spots.map(({ x }) => x), spots.map(({ y }) => y)];
      const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)];
      const { clientWidth, clientHeight } = this.element;
      const width = Math.max(1, clientWidth - 2 * MARGIN.x) / Math.max(right - left, 1e-9);
      const height = Math.max(1, clientHeight - MARGIN.top - MARGIN.bottom) / Math.max(bottom - top, 1e-9);
      this.zoom = Math.max(this.minimumZoom, Math.min(CLOSEST - 1, Math.log2(Math.min(width, height) / 256)));
      const shift = (MARGIN.bottom - MARGIN.top) / 2 / this.scale;
      this.centre = { x: (left + right) / 2, y: (top + bottom) / 2 + shift };
      this.draw();
    }

    /** @param {"resize" | "bounds_changed"} event */
    notify(event) {
      if (event === "resize" && this.#wanted.length > 0) this.fitTo(this.#wanted);
      else this.draw();
      for (const thing of this.things) if (thing instanceof InfoBox) thing.bringIntoView();
    }

    /** @param {() => void} listener */
    onTap(listener) {
      this.#listeners.push(listener);
    }

    draw() {
      this.land.innerHTML = drawLand((spot) => this.toScreen(toPosition(spot)), this.zoom);
      for (const thing of this.things) thing.place();
    }

    /** One finger moves the map, two bring it closer. */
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
    /** @param {LandMap} map @param {MarkerOptions} options */
    constructor(map, { position, icon, title }) {
      this.map = map;
      this.position = position;
      this.icon = icon;
      this.element = document.createElement(title ? "button" : "div");
      this.element.className = "map-marker";
      if (title) this.element.ariaLabel = title;
      this.element.append(Object.assign(new Image(), { src: icon.address, alt: "", draggable: false }));
      map.element.append(this.element);
      map.things.add(this);
      this.place();
    }

    place() {
      const { x, y } = this.map.toScreen(this.position);
      const [left, top] = this.icon.anchor;
      Object.assign(this.element.style, { left: `${x - left}px`, top: `${y - top}px` });
    }

    /** @param {() => void} listener */
    onTap(listener) {
      this.element.addEventListener("click", listener);
    }

    remove() {
      this.map.things.delete(this);
      this.element.remove();
    }
  }

  class InfoBox {
    /** @type {Marker | undefined} */
    #marker;

    /** @param {InfoBoxOptions} options */
    constructor({ content, styleClass, pixelOffset }) {
      this.offset = pixelOffset;
      this.element = document.createElement("div");
      this.element.className = `map-box ${styleClass}`;
      this.element.append(content);
    }

    get isOpen() {
      return this.#marker !== undefined;
    }

    /** @param {Marker} marker */
    open(marker) {
      this.#marker = marker;
      marker.map.element.append(this.element);
      marker.map.things.add(this);
      this.place();
      this.bringIntoView();
    }

    /** Moves the map so far that the whole box can be read. */
    bringIntoView() {
      const map = this.#marker?.map;
      if (!map) return;
      const { offsetLeft: x, offsetTop: y, offsetWidth: width } = this.element;
      const beyond = Math.max(0, x + width + 8 - map.element.clientWidth);
      if (x < 8 || y < 8 || beyond) map.move({ x: beyond || Math.min(0, x - 8), y: Math.min(0, y - 8) });
    }

    place() {
      if (!this.#marker) return;
      const { x, y } = this.#marker.map.toScreen(this.#marker.position);
      const [left, top] = this.offset;
      Object.assign(this.element.style, { left: `${x + left}px`, top: `${y + top}px` });
    }

    close() {
      this.#marker?.map.things.delete(this);
      this.#marker = undefined;
      this.element.remove();
    }
  }

  class RouteRenderer {
    /** @type {Position[]} */
    #way = [];

    /** @param {LandMap} map */
    constructor(map) {
      this.map = map;
      this.element = document.createElementNS("http://www.w3.org/2000/svg", "svg");
      this.element.style.cssText = "position: absolute; inset: 0; width: 100%; height: 100%; pointer-events: none";
      map.land.after(this.element);
      map.things.add(this);
    }

    /** @param {unknown} route */
    draw(route) {
      this.#way = /** @type {Position[]} */ (route);
      this.place();
    }

    place() {
      const points = this.#way.map((position) => Object.values(this.map.toScreen(position)).join(" ")).join(",");
      const line = (/** @type {string} */ colour, /** @type {number} */ width) =>
        `<polyline points="${points}" fill="none" stroke="${colour}" stroke-width="${width}" stroke-linejoin="round"/>`;
      this.element.innerHTML = line("#fff", 10) + line("#0a4a9e", 6);
    }

    remove() {
      this.map.things.delete(this);
      this.element.remove();
    }
  }

  /** Every house of the land. */
  const houses = land.streets.flatMap(({ name, town, last, line }) =>
    Array.from({ length: last }, (_, index) => ({
      formattedAddress: `${name} ${index + 1}, ${town}`,
      position: along(line, (index + 1) / last),
    })),
  );

  /** @param {Spot[]} line @param {number} part @returns {Position} */
  function along(line, part) {
    const legs = line.length - 1;
    const leg = Math.min(legs - 1, Math.floor(part * legs));
    const [[fromLat, fromLng], [toLat, toLng]] = /** @type {[Spot, Spot]} */ (line.slice(leg, leg + 2));
    const rest = part * legs - leg;
    return { lat: fromLat + (toLat - fromLat) * rest, lng: fromLng + (toLng - fromLng) * rest };
  }

  /** @param {string} address @returns {Place[]} */
  function findAddress(address) {
    const entrance = Object.entries(land.entrances).find(([name]) => address.startsWith(`${name}\n`));
    if (entrance) return [{ formattedAddress: address, position: toPosition(entrance[1]) }];
    const fits = houses.filter(({ formattedAddress }) => {
      const [house = ""] = formattedAddress.split(",");
      return new RegExp(`(^|\\n)${house}(?!\\d)`).test(address);
    });
    const townOf = (/** @type {Place} */ { formattedAddress }) => formattedAddress.replace(/.* /, "");
    const inTown = fits.filter((place) => address.includes(townOf(place)));
    return inTown.length > 0 ? inTown : fits;
  }

  /** @param {Position} position @returns {Place[]} */
  function findNearest({ lat, lng }) {
    const distance = (/** @type {Place} */ { position }) => Math.hypot(position.lat - lat, (position.lng - lng) / 2);
    const nearest = houses.reduce((best, house) => (distance(house) < distance(best) ? house : best));
    return distance(nearest) < 0.2 ? [nearest] : [];
  }

  const service = {
    createMap: (/** @type {HTMLElement} */ element, /** @type {MapOptions} */ options) => new LandMap(element, options),
    createMarker: (/** @type {LandMap} */ map, /** @type {MarkerOptions} */ options) => new Marker(map, options),
    createInfoBox: (/** @type {InfoBoxOptions} */ options) => new InfoBox(options),
    createRouteRenderer: (/** @type {LandMap} */ map) => new RouteRenderer(map),
    geocoder: {
      /** @param {{ address: string } | { location: Position }} question @param {(places: Place[], status: string) => void} answer */
      geocode(question, answer) {
        const places = "address" in question ? findAddress(question.address) : findNearest(question.location);
        setTimeout(() => answer(places, places.length > 0 ? "OK" : "NOTHING FOUND"), DELAY);
      },
    },
    directionsService: {
      /** @param {Journey} journey @param {(route: unknown, status: string) => void} answer */
      route({ origin, waypoints, destination }, answer) {
        const stops = [origin, ...waypoints, destination];
        const way = stops.flatMap((stop, index) => {
          const next = stops[index + 1];
          // streets seldom lead straight to a place
          const bend = next && {
            lat: stop.lat + (next.lat - stop.lat) * 0.7,
            lng: stop.lng + (next.lng - stop.lng) * 0.4,
          };
          return bend ? [stop, bend] : [stop];
        });
        setTimeout(() => answer(way, waypoints.length > MOST_STOPS ? "TOO MANY STOPS" : "OK"), DELAY);
      },
    },
  };
  Object.assign(globalThis, { mapService: service });
}
