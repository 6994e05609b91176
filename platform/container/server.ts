import { readFile } from "node:fs/promises";
import { join, relative } from "node:path";
import type { Readable } from "node:stream";
import fastifyStatic from "@fastify/static";
import fastifyWebsocket from "@fastify/websocket";
import fastify, { type FastifyInstance } from "fastify";
import type { Device } from "#container/device";
import type { Files } from "#container/files";
import type { Gate } from "#container/gate";
import type { Log } from "#container/log";
import { enteredPage, noConnectionPage, signedInPage, signInFailedPage } from "#container/own-pages";
import { Page } from "#container/page";
import { type FromPage, unframe } from "#container/page/wire";

/** Commands come in pieces of a hundred thousand characters, but a bridge call may hold a whole file. */
const LONGEST_MESSAGE = 512 * 1024 * 1024;

/** One form of the container, as the server sees it. */
export interface Host {
  /** The paths of the pages that open for a signed-in technician. The application begins with the first. */
  startPages: [string, ...string[]];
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
  log: Log;
}

const HTML = "text/html; charset=utf-8";
const REFUSAL = "Please start the application again.";

/** Serves the application to the web view of this run, and to nobody else. */
export async function createServer(host: Host, serving: Serving): Promise<FastifyInstance> {
  const server = fastify({ forceCloseConnections: true });
  guard(server, serving);
  await server.register(fastifyWebsocket, { options: { maxPayload: LONGEST_MESSAGE } });
  await server.register(fastifyStatic, { root: serving.webFolder, cacheControl: false });
  serveEntrance(server, serving);
  serveSignIn(server, host, serving);
  serveFiles(server, host, serving);
  serveBridge(server, host, serving);
  return server;
}

function guard(server: FastifyInstance, { gate, log }: Serving): void {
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
    if (!isAllowed) return reply.code(403).type("text/plain").send(REFUSAL);
  });
  server.setErrorHandler<Error>((error, _, reply) => {
    log.write(error.message);
    return reply.code(400).send();
  });
}

/** Lets in the web view that has read the start file. */
function serveEntrance(server: FastifyInstance, { gate }: Serving): void {
  server.addContentTypeParser("application/x-www-form-urlencoded", { parseAs: "string" }, (_, body, done) => {
    done(null, Object.fromEntries(new URLSearchParams(String(body))));
  });
  server.post<{ Body?: { secret?: string } }>("/enter", ({ body }, reply) => {
    if (!gate.isSecret(body?.secret)) return reply.code(403).type("text/plain").send(REFUSAL);
    reply.headers({ "Set-Cookie": gate.cookie, "Cache-Control": "no-store" });
    return reply.type(HTML).send(enteredPage(gate.secret));
  });
}

/** The way from the first page over the org's login page into the application. */
function serveSignIn(server: FastifyInstance, host: Host, { log }: Serving): void {
  for (const path of ["/", ...host.startPages]) {
    server.get(path, async (_, reply) => {
      const login = await host.findLogin();
      if (!login) return path === "/" ? reply.redirect(host.startPages[0]) : reply.sendFile(path.slice(1));
      return login.at ? reply.redirect(login.at) : reply.type(HTML).send(noConnectionPage());
    });
  }
  server.get<{ Querystring: Record<string, string> }>("/signed-in", async ({ query }, reply) => {
    const answer = new URLSearchParams(query);
    // the answer stands in the address, or behind its "#", where only the page can read it
    if (answer.size === 0) return reply.type(HTML).send(signedInPage());
    try {
      await host.finishSignIn(answer);
      return reply.redirect("/");
    } catch (error) {
      log.write((error as Error).message);
      return reply.redirect("/sign-in-failed");
    }
  });
  server.get("/favicon.ico", (_, reply) => reply.code(204).send()); // browsers ask for one, named or not
  server.get("/sign-in-failed", (_, reply) => reply.type(HTML).send(signInFailedPage()));
  server.post<{ Body: string }>("/signed-in", async ({ body }) => {
    await host.finishSignIn(new URLSearchParams(body));
    return "";
  });
}

function serveFiles(server: FastifyInstance, host: Host, { device }: Serving): void {
  server.get<{ Params: { "*": string; application: string } }>("/files/:application/*", ({ params }, reply) => {
    const files = host.filesOf(params.application);
    if (!files) return reply.callNotFound();
    // a document from the org is shown, but nothing in it may act for the application, and no copy of it stays
    reply.headers({ "Content-Security-Policy": "sandbox", "Cache-Control": "no-store" });
    return reply.sendFile(relative(files.root, files.locate(params["*"])), files.root);
  });

  server.addContentTypeParser("application/octet-stream", (_, content, done) => done(null, content));
  server.post<{ Params: { ticket: string }; Body: Readable }>("/chosen/:ticket", ({ params, headers, body }) =>
    device.receiveFile(params.ticket, decodeURIComponent(String(headers["x-name"])), body),
  );
}

/** The line between a page and the container. */
function serveBridge(server: FastifyInstance, host: Host, { webFolder, gate, pages, log }: Serving): void {
  server.get("/native-bridge.js", async (_, reply) => {
    const script = await readFile(join(webFolder, "native-bridge.js"), "utf8");
    return reply.type("text/javascript; charset=utf-8").send(`globalThis.isTablet = ${host.isTablet};${script}`);
  });

  server.get("/container", { websocket: true }, (socket) => {
    let page: Page | undefined;
    let visitor: Visitor | undefined;

    const take = (header: FromPage, text: string): void => {
      if (header.kind === "told") page?.takeAnswer(header.id, text);
      else if (visitor) visitor.take(header, text);
      else if (header.kind === "hello" && gate.isSecret(header.secret)) {
        page = new Page(socket, header);
        visitor = host.welcome(page);
        pages.add(page);
      } else socket.close();
    };
    socket.on("message", (data) => {
      try {
        take(...unframe<FromPage>(String(data)));
      } catch (error) {
        log.write((error as Error).message);
        socket.close();
      }
    });
    socket.on("close", () => {
      if (page) pages.delete(page);
      visitor?.leave();
    });
  });
}
