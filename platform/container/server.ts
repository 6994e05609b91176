import { readFile } from "node:fs/promises";
import { join, relative } from "node:path";
import type { Readable } from "node:stream";
import fastifyStatic from "@fastify/static";
import fastifyWebsocket from "@fastify/websocket";
import fastify, { type FastifyInstance } from "fastify";
import type { Device } from "#container/device";
import type { Files } from "#container/files";
import type { Gate } from "#container/gate";
import { enteredPage, noConnectionPage, signedInPage, signInFailedPage } from "#container/own-pages";
import { Page } from "#container/page";
import { type FromPage, unframe } from "#container/page/wire";

/** Commands come in pieces of a hundred thousand characters, but a bridge call may hold a whole file. */
const LONGEST_MESSAGE = 512 * 1024 * 1024;

/** One form of the container, as the server sees it. */
export interface Host {
  /** The path of the page that the application begins with. */
  startPage: string;
  isTablet: boolean;
  /** Where the technician has to sign in before the start page opens: an address, or nowhere without a connection. */
  findLogin(): Promise<{ at: string | undefined } | undefined>;
  finishSignIn(tokens: URLSearchParams): Promise<void>;
  /** The files that pages load from below "/files/<application>". */
  filesOf(application: string): Files | undefined;
  /** A page has opened; the answer hears what it asks from then on. */
  welcome(page: Page): Visitor;
  close(): void;
}

export interface Visitor {
  take(header: FromPage, text: string): void;
  leave(): void;
}

export interface Serving {
  webFolder: string;
  gate: Gate;
  device: Device;
  pages: Set<Page>;
}

/** Serves the application to the web view of this run, and to nobody else. */
export async function createServer(host: Host, serving: Serving): Promise<FastifyInstance> {
  const { startPage } = host;
  const { webFolder, gate, device } = serving;
  const server = fastify({ forceCloseConnections: true });
  const html = "text/html; charset=utf-8";

  server.addHook("onRequest", async ({ url, method, headers }, reply) => {
    reply.headers({
      "Cache-Control": "no-cache",
      "X-Content-Type-Options": "nosniff",
      "X-Frame-Options": "SAMEORIGIN",
      "Referrer-Policy": "same-origin",
    });
    const isRead = method === "GET" || method === "HEAD";
    const isEntrance = method === "POST" && url === "/enter" && gate.isForUs(headers);
    const isAllowed = isEntrance || (gate.isFromOurPage(headers) && (isRead || gate.isSecret(headers["x-secret"])));
    if (!isAllowed) return reply.code(403).type("text/plain").send("Please start the application again.");
  });
  await server.register(fastifyWebsocket, { options: { maxPayload: LONGEST_MESSAGE } });
  await server.register(fastifyStatic, { root: webFolder, cacheControl: false });

  server.addContentTypeParser("application/x-www-form-urlencoded", { parseAs: "string" }, (_, body, done) => {
    done(null, Object.fromEntries(new URLSearchParams(String(body))));
  });
  server.post<{ Body: { secret?: string } }>("/enter", (request, reply) => {
    if (!gate.isSecret(request.body.secret)) return reply.code(403).send("Please start the application again.");
    return reply.header("Set-Cookie", gate.cookie).type(html).send(enteredPage(gate.secret));
  });

  for (const path of ["/", startPage]) {
    server.get(path, async (_, reply) => {
      const login = await host.findLogin();
      if (!login) return path === startPage ? reply.sendFile(startPage.slice(1)) : reply.redirect(startPage);
      return login.at ? reply.redirect(login.at) : reply.type(html).send(noConnectionPage());
    });
  }
  server.get("/signed-in", (_, reply) => reply.type(html).send(signedInPage()));
  server.get("/sign-in-failed", (_, reply) => reply.type(html).send(signInFailedPage()));
  server.post<{ Body: string }>("/signed-in", async ({ body }) => {
    await host.finishSignIn(new URLSearchParams(body));
    return "";
  });

  server.get("/native-bridge.js", async (_, reply) => {
    const script = await readFile(join(webFolder, "native-bridge.js"), "utf8");
    return reply.type("text/javascript; charset=utf-8").send(`globalThis.isTablet = ${host.isTablet};${script}`);
  });

  server.get<{ Params: { "*": string; application: string } }>("/files/:application/*", (request, reply) => {
    const files = host.filesOf(request.params.application);
    if (!files) return reply.callNotFound();
    // a document from the org is shown, but nothing in it may act for the application
    reply.header("Content-Security-Policy", "sandbox");
    return reply.sendFile(relative(files.root, files.locate(request.params["*"])), files.root);
  });
  server.addContentTypeParser("application/octet-stream", (_, content, done) => done(null, content));
  server.post<{ Params: { ticket: string }; Body: Readable }>("/chosen/:ticket", ({ params, headers, body }) =>
    device.receiveFile(params.ticket, decodeURIComponent(String(headers["x-name"])), body),
  );

  server.get("/container", { websocket: true }, (socket) => {
    let visitor: Visitor | undefined;
    socket.on("message", (data) => {
      const [header, text] = unframe<FromPage>(String(data));
      if (visitor) visitor.take(header, text);
      else if (header.kind === "hello" && gate.isSecret(header.secret)) visitor = receive(new Page(socket, header));
      else socket.close();
    });
    socket.on("close", () => visitor?.leave());
  });

  function receive(page: Page): Visitor {
    const visitor = host.welcome(page);
    serving.pages.add(page);
    return {
      take: (header, text) => {
        if (header.kind === "told") page.takeAnswer(header.id, text);
        else visitor.take(header, text);
      },
      leave: () => {
        serving.pages.delete(page);
        visitor.leave();
      },
    };
  }
  return server;
}
