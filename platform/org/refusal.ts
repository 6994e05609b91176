import type { FastifyInstance } from "fastify";

/** An answer that says no. Its text is read by a person. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

/** Turns whatever goes wrong into the error list that clients read. */
export function refuseInWords(server: FastifyInstance): void {
  server.setErrorHandler<Error & { statusCode?: number }>((error, _, reply) => {
    const usual = error instanceof SyntaxError ? 400 : 500; // what clients send isn't always JSON
    const { status, code, message } =
      error instanceof Refusal ? error : new Refusal(error.statusCode ?? usual, "APEX_ERROR", error.message);
    return reply.code(status).send([{ errorCode: code, message }]);
  });
  server.setNotFoundHandler((_, reply) =>
    reply.code(404).send([{ errorCode: "NOT_FOUND", message: "The requested resource does not exist" }]),
  );
}
