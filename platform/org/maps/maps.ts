import type { FastifyInstance } from "fastify";
import { readData } from "#org/data-files";
import script from "./map-service.js?raw";

/** A point on the map. */
export type Spot = [latitude: number, longitude: number];

export interface Land {
  towns: Record<string, Spot>;
  streets: { name: string; town: string; last: number; line: Spot[] }[];
  /** Streets where no customers live. */
  lanes: Spot[][];
  entrances: Record<string, Spot>;
  roads: Spot[][];
  water: { name: string; at: Spot; shore: Spot[] }[];
  parks: { name: string; at: Spot; edge: Spot[] }[];
}

/** Stands in for an outside map service. It knows only the land around the demonstration's customers. */
export function answerMaps(server: FastifyInstance): void {
  server.get("/maps/script", (_, reply) => {
    const land = JSON.stringify(readData<Land>("places"));
    return reply.type("text/javascript; charset=utf-8").send(`globalThis.mappedLand = ${land};\n${script}`);
  });
}
