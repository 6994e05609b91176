/** Questions to the map service. Each of them ends after a while, even if the service never answers. */
import type { Answer, Place, Position } from "./map-service.ts";

/** Milliseconds. */
const PATIENCE = 15_000;

/** The places found since the page was loaded. Others are asked for again. */
const found = new Map<string, Place>();

/** The best match for an address or a position, if there is any. */
export async function findPlace(question: { address: string } | { location: Position }): Promise<Place | undefined> {
  const key = JSON.stringify(question);
  if (!found.has(key)) {
    const [place] = (await ask<Place[]>((answer) => mapService!.geocoder.geocode(question, answer))) ?? [];
    if (place) found.set(key, place);
  }
  return found.get(key);
}

/** The route by car from the first position to the last, past the others in their order. */
export function findRoute(positions: Position[]): Promise<unknown> {
  const journey = {
    origin: positions.at(0)!,
    destination: positions.at(-1)!,
    waypoints: positions.slice(1, -1),
    optimizeWaypoints: false,
    travelMode: "DRIVING",
  } as const;
  return ask((answer) => mapService!.directionsService.route(journey, answer));
}

function ask<Result>(question: (answer: Answer<Result>) => void): Promise<Result | undefined> {
  return new Promise((resolve) => {
    setTimeout(resolve, PATIENCE);
    question((result, status) => resolve(status === "OK" ? result : undefined));
  });
}
