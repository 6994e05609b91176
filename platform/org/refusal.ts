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

/** Turns whatever goes wrong into the error list that clients read. */
export function refuseInWords(server: FastifyInstance): void {
  server.setErrorHandler<Error & { statusCode?: number }>((error, _, reply) => {
    const usual = error instanceof SyntaxError ? 400 : 500; // what clients send isn't always JSON
    const { status, code, message } =
      error instanceof Refusal ? error : new Refusal(error.statusCode ?? usual, error.message);
    return reply.code(status).send([{ errorCode: code, message }]);
  });
  server.setNotFoundHandler((_, reply) =>
    reply.code(404).send([{ errorCode: "APEX_ERROR", message: "The requested resource does not exist" }]),
  );
}
