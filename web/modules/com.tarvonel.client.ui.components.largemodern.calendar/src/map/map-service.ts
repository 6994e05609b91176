/** What the calendar wants of a map service, whose script comes from the address that the deployment names. */
declare global {
  var mapService: MapService | undefined;
}

export interface MapService {
  createMap(element: HTMLElement, options: MapOptions): ServiceMap;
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

export interface ServiceMap {
  /** "resize": the map lays itself out again. */
  notify(event: "resize" | "bounds_changed"): void;
  onTap(listener: () => void): void;
  /** Shows the part of the world that holds all these positions. */
  fitTo(positions: Position[]): void;
}

export interface MarkerOptions {
  position: Position;
  icon: Icon;
  /** What a screen reader says. */
  title: string;
}

export interface Icon {
  address: string;
  /** The point of the picture that stands at the position, in pixels from its corner. */
  anchor: [x: number, y: number];
}

export interface Marker {
  readonly position: Position;
  onTap(listener: () => void): void;
  /** Takes the marker and its listeners off the map. */
  remove(): void;
}

export interface InfoBoxOptions {
  content: HTMLElement;
  styleClass: string;
  closeBox: boolean;
  /** Where the box begins, in pixels from its marker. */
  pixelOffset: [x: number, y: number];
}

export interface InfoBox {
  readonly isOpen: boolean;
  open(marker: Marker): void;
  close(): void;
}

/** The status is "OK" where something was found. */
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
  /** Draws what the directions service has answered. */
  draw(route: unknown): void;
  remove(): void;
}
