import { readFile } from "node:fs/promises";
import type { IncomingHttpHeaders } from "node:http";
import { join, relative } from "node:path";
import type { Readable } from "node:stream";
import fastifyStatic from "@fastify/static";
import fastifyWebsocket from "@fastify/websocket";
import fastify, { type FastifyInstance, type FastifyReply } from "fastify";
import type { Device } from "#container/device";
import type { Files } from "#container/files";
import type { Gate } from "#container/gate";
import type { Log } from "#container/log";
import { Refused, Unexpected } from "#container/logins";
import type { OrgReply } from "#container/org-reply";
import {
  damagedPage,
  enteredPage,
  noConnectionPage,
  occupiedPage,
  replacedPage,
  signInFailedPage,
} from "#container/own-pages";
import type { Page } from "#container/page";
import type { FromPage } from "#container/page/wire";
import { closeReplaced, PageConnection } from "#container/page-connection";
import { Occupied } from "#container/turns";
import type { Preferences, Workspace } from "#container/workspace";

/** Commands come in pieces of a hundred thousand characters, but a bridge call may hold a whole file. */
const LONGEST_MESSAGE = 512 * 1024 * 1024;

const ENTRIES = ["external.js", "native-bridge.js"] as const;

/** A page for another kind of device would get no answers, so it goes to the start page, unless it is inside another page. */
const orToStartPage = (script: string) => `if (parent === window) location.replace("/"); else {${script}\n}`;

/** One form of the container, for laptops or for phones, as the server sees it. */
export interface Host {
  /** The page with which the application begins. */
  startPage: string;
  /** The script through which its pages reach it. */
  entry: (typeof ENTRIES)[number];
  isTablet: boolean;
  /** Whether pages may open, or the technician has to sign in first. */
  isOpen(): boolean;
  /** The address of a fresh login page; undefined without a connection. */
  findLogin(): Promise<string | undefined>;
  /** Takes what a login page hands over. */
  finishSignIn(answer: URLSearchParams): Promise<void>;
  /** Missing where the application's pages have a button for it. */
  signOut?(): Promise<void>;
  /** The files that pages load from below "/files/<application>". */
  filesOf(application: string): Files | undefined;
  /** The workspace of the page with this path. */
  workspaceAt(path: string): Workspace;
  /** What the pages of the present technician keep in their local storage. */
  preferences(): Preferences;
  /** Reads from the org for a page that waits for the answer, or has no token of its own. */
  readFromOrg(uri: string): Promise<OrgReply>;
  /** The application that a page belongs to. */
  applicationOf(page: Page): string;
  /** Called when a page has opened. The returned handler gets all that the page asks from then on. */
  welcome(page: Page): PageHandler;
  close(): void;
}

export interface PageHandler {
  take(header: FromPage, text: string): void;
  leave(): void;
}

/** The script of a map service, and the id under which the service knows this application. */
export interface MapScript {
  address: string;
  clientId: string;
}

export interface Serving {
  webFolder: string;
  mapScript?: MapScript;
  gate: Gate;
  device: Device;
  pages: Set<Page>;
  log: Log;
}

const HTML = "text/html; charset=utf-8";
/** Mostly seen in windows that the browser has restored from the day before. */
const REFUSAL =
  "Each start of the application has an address of its own. Please open the page that the latest one has named.";
/** For documents from the org: they are shown, but nothing in them may act for the application, and no copy is kept. */
const FROM_ELSEWHERE = { "Content-Security-Policy": "sandbox", "Cache-Control": "no-store" };
const PHONE_PAGE = "/android-index.html";
/** The addresses of the pages in the web folder, and "/", which leads to the first of them. */
const APPLICATION_PAGE = /^\/([\w-]+\.html)?(\?|$)/;

/** The pages to open after the sign-in, by the `state` of their login pages. */
type Destinations = Map<string | null, string>;

/** Serves the application to the web view of this run, and to nobody else. */
export async function createServer(host: Host, serving: Serving): Promise<FastifyInstance> {
  const server = fastify({ forceCloseConnections: true });
  const destinations: Destinations = new Map();
  // before the guard: it closes the connections that are refused, which would keep the program from ending
  await server.register(fastifyWebsocket, { options: { maxPayload: LONGEST_MESSAGE } });
  guard(server, host, serving, destinations);
  await server.register(fastifyStatic, { root: serving.webFolder, cacheControl: false });
  serveEntrance(server, serving);
  serveSignIn(server, host, serving, destinations);
  serveStartPage(server, host, serving);
  serveNewBeginning(server, host, serving);
  serveOrg(server, host);
  serveFiles(server, host, serving);
  serveBridge(server, host, serving);
  return server;
}

function guard(
  server: FastifyInstance,
  host: Host,
  { webFolder, gate, log }: Serving,
  destinations: Destinations,
): void {
  const readState = () => readFile(join(webFolder, "../built"), "utf8").catch(() => undefined);
  const ownState = readState();
  server.addHook("onRequest", async ({ url, method, headers }, reply) => {
    reply.headers({
      "Cache-Control": "no-cache",
      "X-Content-Type-Options": "nosniff",
      "X-Frame-Options": "SAMEORIGIN",
      "Referrer-Policy": "same-origin",
      // a page that opens the application could otherwise replace its window with a false sign-in page
      "Cross-Origin-Opener-Policy": "same-origin",
    });
    const isRead = method === "GET" || method === "HEAD";
    const isEntrance = method === "POST" && url === "/enter" && gate.isForUs(headers);
    const isReturn = isRead && gate.isFromLogin(url, headers);
    const isOurs = gate.isFromOurPage(headers) && (isRead || gate.isSecret(headers["x-secret"]));
    if (!isEntrance && !isReturn && !isOurs) return refuse(reply);
    if (!APPLICATION_PAGE.test(url)) return;
    // pages of a newer build ask for things that this container can't do
    if ((await readState()) !== (await ownState)) return reply.type(HTML).send(replacedPage(languageOf(headers)));
    if (!host.isOpen()) return leadToLogin(host, reply, destinations, url);
    // a page inside another one can't start over: the outer page would go on without its data
    const isWindow = method === "GET" && (headers["sec-fetch-dest"] ?? "document") === "document";
    if (isWindow && host.workspaceAt(pathOf(url)).takeDamage())
      return reply.type(HTML).send(damagedPage(languageOf(headers)));
  });
  server.setErrorHandler<Error>((error, _, reply) => {
    log.write(error.message);
    return reply.code(400).send();
  });
}

/** Remembers where the window was going: if application and explorer were both signed out, each returns to its own page. */
async function leadToLogin(
  host: Host,
  reply: FastifyReply,
  destinations: Destinations,
  destination: string,
): Promise<FastifyReply> {
  const login = await host.findLogin();
  if (!login) return reply.type(HTML).send(noConnectionPage(languageOf(reply.request.headers)));
  destinations.set(new URL(login).searchParams.get("state"), destination);
  return reply.redirect(login);
}

function languageOf(headers: IncomingHttpHeaders): string {
  return headers["accept-language"] ?? "";
}

function pathOf(url: string): string {
  return url.split("?")[0]!;
}

function refuse(reply: FastifyReply): FastifyReply {
  return reply.code(403).type("text/plain").send(REFUSAL);
}

/** Lets in a web view that has read the start file. */
function serveEntrance(server: FastifyInstance, { gate }: Serving): void {
  server.addContentTypeParser("application/x-www-form-urlencoded", { parseAs: "string" }, (_, body, done) => {
    done(null, Object.fromEntries(new URLSearchParams(String(body))));
  });
  server.post<{ Body?: { secret?: string; page?: string } }>("/enter", ({ body, headers }, reply) => {
    if (!gate.isSecret(body?.secret)) return refuse(reply);
    reply.headers({ "Set-Cookie": gate.cookie, "Cache-Control": "no-store" });
    const page = /^[\w-]+\.html$/.exec(body?.page ?? "")?.[0] ?? "";
    return reply.type(HTML).send(enteredPage(languageOf(headers), gate.secret, `/${page}`));
  });
}

/** Leads from the first page through the org's login page into the application. */
function serveSignIn(server: FastifyInstance, host: Host, { gate, log }: Serving, destinations: Destinations): void {
  server.get("/", (_, reply) => reply.redirect(host.startPage));
  server.get("/sign-in", (_, reply) => leadToLogin(host, reply, destinations, "/"));
  server.get<{ Querystring: Record<string, string> }>("/signed-in", async ({ query }, reply) => {
    try {
      await host.finishSignIn(new URLSearchParams(query));
      return reply.redirect(`${gate.origin}${destinations.get(query["state"] ?? null)}`);
    } catch (error) {
      // a stranger must not learn the address of this run's pages, nor fill the log
      if (error instanceof Unexpected) return refuse(reply);
      if (error instanceof Occupied)
        return reply.redirect(`${gate.origin}/occupied?${new URLSearchParams({ colleague: error.colleague })}`);
      log.write((error as Error).message);
      const reason = error instanceof Refused ? `?${new URLSearchParams({ reason: error.message })}` : "";
      return reply.redirect(`${gate.origin}/sign-in-failed${reason}`);
    }
  });
  server.get<{ Querystring: { reason?: string } }>("/sign-in-failed", ({ query, headers }, reply) =>
    reply.type(HTML).send(signInFailedPage(languageOf(headers), query.reason)),
  );
  server.get<{ Querystring: { colleague: string } }>("/occupied", ({ query, headers }, reply) =>
    reply.type(HTML).send(occupiedPage(languageOf(headers), query.colleague)),
  );
  server.get("/favicon.ico", (_, reply) => reply.code(204).send()); // browsers ask for an icon, even if the page names none
}

/** Lets the application's page run the scripts of the map service and of a phone's debugger, but nobody else's. */
function serveStartPage(server: FastifyInstance, { startPage }: Host, { webFolder, mapScript }: Serving): void {
  server.get(startPage, async (_, reply) => {
    const page = await readFile(join(webFolder, startPage), "utf8");
    const sources = [...mapSources(mapScript), ...(startPage === PHONE_PAGE ? await debuggerSources(webFolder) : [])];
    return reply.type(HTML).send(page.replace("script-src 'self'", ["$&", ...sources].join(" ")));
  });
}

function mapSources(mapScript?: MapScript): string[] {
  if (!mapScript) return [];
  const { origin } = new URL(mapScript.address);
  const others = origin === "https://maps.googleapis.com" ? ["https://maps.gstatic.com"] : [];
  return [origin, ...others, "blob:"]; // the map's workers start from blobs
}

/** Only developers configure a debugger, on their own devices. */
async function debuggerSources(webFolder: string): Promise<string[]> {
  const configuration = readFile(join(webFolder, "dpxconsole-android-config.json"), "utf8");
  const address = JSON.parse(await configuration.catch(() => "{}"))["app-config"]?.["klor-weinre-url"];
  return URL.canParse(address) ? [new URL(address).origin] : [];
}

/** Lets pages whose data is damaged start over with an empty workspace. */
function serveNewBeginning(server: FastifyInstance, host: Host, { pages }: Serving): void {
  server.post<{ Params: { "*": string } }>("/put-aside/*", async ({ params }) => {
    const workspace = host.workspaceAt(`/${params["*"]}`);
    if (!workspace.mayBePutAside) return; // another window did it, and somebody may work there again
    const atWork = [...pages].filter(({ path }) => host.workspaceAt(path) === workspace);
    closeReplaced(atWork, pages);
    workspace.putAside();
  });
}

/** What pages read from the org as if they came from there. Reading anything below this path changes nothing. */
function serveOrg(server: FastifyInstance, host: Host): void {
  server.get("/services/data/*", async ({ url }, reply) => {
    const { status, headers, body } = await host.readFromOrg(url);
    const type = headers.find(({ Header }) => Header.toLowerCase() === "content-type")?.Value ?? "text/plain";
    return reply.code(status).type(type).headers(FROM_ELSEWHERE).send(body);
  });
}

function serveFiles(server: FastifyInstance, host: Host, { device }: Serving): void {
  server.get<{ Params: { "*": string; application: string } }>("/files/:application/*", ({ params }, reply) => {
    const files = host.filesOf(params.application);
    if (!files) return reply.callNotFound();
    reply.headers(FROM_ELSEWHERE);
    return reply.sendFile(relative(files.root, files.locate(params["*"])), files.root);
  });

  server.addContentTypeParser("application/octet-stream", (_, content, done) => done(null, content));
  server.post<{ Params: { ticket: string }; Body: Readable }>("/chosen/:ticket", ({ params, headers, body }) =>
    device.receiveFile(params.ticket, decodeURIComponent(String(headers["x-name"])), body),
  );
}

/** The script through which a page reaches the container, and the connection that it opens. */
function serveBridge(server: FastifyInstance, host: Host, { webFolder, mapScript, gate, pages, log }: Serving): void {
  for (const name of ENTRIES) {
    server.get(`/${name}`, async (_, reply) => {
      const { technician, store } = host.preferences();
      const facts = { isTablet: host.isTablet, keptPreferences: { technician, items: store.read() ?? {} }, mapScript };
      const script = await readFile(join(webFolder, name), "utf8");
      reply.header("Cache-Control", "no-store").type("text/javascript; charset=utf-8");
      return reply.send(
        `Object.assign(globalThis, ${JSON.stringify(facts)});${name === host.entry ? script : orToStartPage(script)}`,
      );
    });
  }

  server.get("/container", { websocket: true }, (socket) => {
    const connection = new PageConnection(socket, host, { gate, pages, log });
    socket.on("message", (data) => connection.take(String(data)));
    socket.on("close", () => connection.end());
  });
}
