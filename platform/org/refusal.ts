import type { FastifyInstance } from "fastify";

/** An answer that says no. Its text is read by a person; clients show it with the usual code, and act upon others. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly code = "APEX_ERROR",
  ) {
    super(message);
  }
}

/** The data API names these reasons where the org's own services have their usual code. */
const DATA_API: Record<number, string> = { 400: "INVALID_FIELD", 404: "NOT_FOUND" };

/** Turns whatever goes wrong into the error list that clients read. */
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
