/** The map service that the calendar uses. Its script is loaded from the address in the deployment's configuration. */
declare global {
  var mapService: MapService | undefined;
}

export interface MapService {
  createMap(element: HTMLElement, options: MapOptions): ServiceMap;
  /** After "resize", the map adapts to the new size of its element. */
  notify(map: ServiceMap, event: "resize" | "bounds_changed"): void;
  onTap(map: ServiceMap, listener: () => void): void;
  /** Zooms the map so that all positions are in sight. */
  fitTo(map: ServiceMap, positions: Position[]): void;
  createMarker(map: ServiceMap, options: MarkerOptions): Marker;
  createInfoBox(options: InfoBoxOptions): InfoBox;
  createRouteRenderer(map: ServiceMap, options: { suppressMarkers: boolean }): RouteRenderer;
  geocoder: Geocoder;
  directionsService: DirectionsService;
}

export interface Position {
  lat: number;
  lng: number;
}

export interface MapOptions {
  zoom: number;
  minimumZoom: number;
  centre: Position;
  mapType: "road";
  fullScreenControl: boolean;
}

/** The service's own map, on which other modules may draw, too. */
export type ServiceMap = object;

export interface MarkerOptions {
  position: Position;
  icon: Icon;
  /** The name for screen readers. */
  title: string;
}

export interface Icon {
  address: string;
  /** The point of the picture that marks the position, in pixels from the top left corner. */
  anchor: [x: number, y: number];
}

export interface Marker {
  readonly position: Position;
  onTap(listener: () => void): void;
  /** Removes the marker and its listeners from the map. */
  remove(): void;
}

export interface InfoBoxOptions {
  content: HTMLElement;
  styleClass: string;
  closeBox: boolean;
  /** The top left corner of the box, in pixels from its marker. */
  pixelOffset: [x: number, y: number];
}

export interface InfoBox {
  readonly isOpen: boolean;
  open(marker: Marker): void;
  close(): void;
}

/** The status is "OK" if something was found. */
export type Answer<Result> = (result: Result, status: string) => void;

export interface Place {
  formattedAddress: string;
  position: Position;
}

export interface Geocoder {
  geocode(question: { address: string } | { location: Position }, answer: Answer<Place[]>): void;
}

export interface Journey {
  origin: Position;
  destination: Position;
  waypoints: Position[];
  /** Whether the service may choose the order of the stops. */
  optimizeWaypoints: boolean;
  travelMode: "DRIVING";
}

export interface DirectionsService {
  route(journey: Journey, answer: Answer<unknown>): void;
}

export interface RouteRenderer {
  /** Draws a route that the directions service has found. */
  draw(route: unknown): void;
  remove(): void;
}
