import type { FastifyInstance, FastifyRequest } from "fastify";
import { Refusal } from "#org/refusal";

/** The type of content that each service reads. Content with any other type in its header is refused, whatever it holds. */
const TYPES: [service: string, type: string][] = [
  ["/services/data/", "application/json"],
  ["/services/apexrest/", "application/json"],
  ["/services/Soap/", "text/xml"],
  ["/services/oauth2/", "application/x-www-form-urlencoded"],
  ["/resource/", "application/json"],
];

/** Passes all content on as text, which each service parses itself. */
export function takeContent(server: FastifyInstance): void {
  server.removeAllContentTypeParsers();
  server.addContentTypeParser("*", { parseAs: "string" }, async ({ url, headers }: FastifyRequest, body: string) => {
    const [, wanted] = TYPES.find(([service]) => url.startsWith(service)) ?? [];
    const [type = ""] = (headers["content-type"] ?? "").split(";");
    if (body && wanted && type.trim().toLowerCase() !== wanted) {
      throw new Refusal(415, `Content has to come as ${wanted}, not as "${type}"`);
    }
    return body;
  });
}
