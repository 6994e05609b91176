import { type AddressInfo, createServer } from "node:net";
import type { FastifyInstance } from "fastify";

/**
 * Makes a server listen on both loopback addresses, 127.0.0.1 and ::1. If one of them were free, another user of the machine
 * could take it and receive requests that are meant for the server. Returns the port; 0 takes a free one.
 */
export async function listenOnLoopback(server: FastifyInstance, wanted: number): Promise<number> {
  const second = createServer((socket) => server.server.emit("connection", socket));
  server.addHook("onClose", async () => void second.close());
  await server.listen({ host: "127.0.0.1", port: wanted });
  const { port } = server.server.address() as AddressInfo;
  await new Promise<void>((resolve, reject) => {
    second.once("error", (error: NodeJS.ErrnoException) => (isWithoutIPv6(error) ? resolve() : reject(error)));
    second.listen({ host: "::1", port }, resolve);
  });
  return port;
}

function isWithoutIPv6({ code }: NodeJS.ErrnoException): boolean {
  return code === "EADDRNOTAVAIL" || code === "EAFNOSUPPORT";
}
