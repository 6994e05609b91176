import type { FastifyInstance } from "fastify";

/**
 * Thrown to refuse a request. People read its text. Clients just show a refusal with the usual code, but react to other codes.
 */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly code = "APEX_ERROR",
  ) {
    super(message);
  }
}

/** For these statuses, the data API has codes of its own in place of the usual one. */
const DATA_API: Record<number, string> = { 400: "INVALID_FIELD", 404: "NOT_FOUND" };

/** Turns every error into the list of errors that clients read. */
export function refuseInWords(server: FastifyInstance): void {
  server.setErrorHandler<Error & { statusCode?: number }>((error, { url }, reply) => {
    const usual = error instanceof SyntaxError ? 400 : 500; // what clients send isn't always JSON
    const { status, code, message } =
      error instanceof Refusal ? error : new Refusal(error.statusCode ?? usual, error.message);
    const isUsual = code === "APEX_ERROR" && url.startsWith("/services/data/");
    return reply.code(status).send([{ errorCode: isUsual ? (DATA_API[status] ?? code) : code, message }]);
  });
  server.setNotFoundHandler((_, reply) =>
    reply.code(404).send([{ errorCode: "APEX_ERROR", message: "The requested resource does not exist" }]),
  );
}
