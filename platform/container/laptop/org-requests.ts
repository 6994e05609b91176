import { ApiVersions } from "#container/api-versions";
import { type Files, writeChunks } from "#container/files";
import { type HttpRequest, type Network, textOf } from "#container/network";
import { headOf, type OrgReply, replyTo } from "#container/org-reply";
import type { Page } from "#container/page";
import { authorization, type Session, type SignedIn } from "#container/session";
import { verbOf } from "#container/verb";

export interface OrgRequest {
  /** A path on the org, or a full address. */
  uri: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string;
}

const API = "/services/data/v20.0/sobjects";

/** Sends the application's requests with the session's token, and renews the token when the org refuses it. */
export class OrgRequests {
  readonly #versions = new ApiVersions((uri) =>
    this.#withSession((session) => this.#exchange(prepare({ uri }, session))),
  );

  /** `onRevoked` is called when the org has ended the session for good. */
  constructor(
    private readonly session: Session,
    private readonly network: Network,
    private readonly timeout: number,
    private readonly onRevoked: () => void,
  ) {}

  async send(request: OrgRequest, until?: AbortSignal): Promise<OrgReply> {
    const session = this.#signedIn();
    if (!isOwn(addressOf(request.uri, session), session)) return this.#exchange(prepare(request, session));
    return this.#versions.ask(request.uri, (uri) =>
      this.#withSession((session) => this.#exchange({ ...prepare({ ...request, uri }, session), until })),
    );
  }

  /** Writes a file from the org straight to the disk. It gets its name only when it is complete. */
  download(record: string, files: Files, place: string): Promise<OrgReply> {
    const fetchFrom = (uri: string) => (session: SignedIn) =>
      this.network.request({ ...prepare({ uri }, session), timeout: this.timeout }, async (response, chunks) => {
        if (!response.ok) return { ...headOf(response), body: await textOf(chunks) };
        await files.place(place, (draft) => writeChunks(draft, chunks));
        return { ...headOf(response), body: "" };
      });
    return this.#versions.ask(`${API}/${record}/Body`, (uri) => this.#withSession(fetchFrom(uri)));
  }

  /**
   * Stops if the page that asked for it goes away: the next page wouldn't know of the upload, and would send the file again.
   */
  async upload(attachment: { ParentId: string; Name: string; Body: string }, page: Page): Promise<OrgReply> {
    const headers = { "Content-Type": "application/json" };
    const uri = `${API}/Attachment`;
    await this.#versions.prepare(uri);
    return this.send({ uri, method: "POST", headers, body: JSON.stringify(attachment) }, page.life);
  }

  async #withSession(send: (session: SignedIn) => Promise<OrgReply>): Promise<OrgReply> {
    const session = this.#signedIn();
    const first = await send(session);
    if (first.status !== 401) return first;
    const outcome = await this.session.renew(session.access_token, first.isRedirected);
    if (outcome === "revoked") this.onRevoked();
    // by now, somebody else may have signed in
    const isSameTechnician = this.session.current?.technician.user_id === session.technician.user_id;
    return outcome === "renewed" && isSameTechnician ? send(this.#signedIn()) : first;
  }

  #signedIn(): SignedIn {
    if (!this.session.current) throw new Error("Nobody is signed in");
    return this.session.current;
  }

  #exchange(request: Omit<HttpRequest, "timeout">): Promise<OrgReply> {
    return replyTo(this.network, { ...request, timeout: this.timeout });
  }
}

/** Full address, verb and token of a request. */
export function prepare({ uri, method = "GET", headers, body }: OrgRequest, session: SignedIn) {
  const url = addressOf(uri, session);
  const isOurs = isOwn(url, session);
  const verb = isOurs ? verbOf(url.pathname, method, body) : method;
  return {
    url: url.href,
    method: verb,
    headers: isOurs
      ? { ...without(headers, (name) => /^authorization$/i.test(name)), ...authorization(session) }
      : without(headers, (_, value) => value.includes(session.access_token)),
    body: /^(get|head)$/i.test(verb) ? "" : body,
  };
}

function without(headers: Record<string, string> = {}, isLeftOut: (name: string, value: string) => boolean) {
  return Object.fromEntries(Object.entries(headers).filter(([name, value]) => !isLeftOut(name, value)));
}

function addressOf(uri: string, { instance_url }: SignedIn): URL {
  if (/^https?:/i.test(uri)) return new URL(uri);
  return new URL(instance_url + (uri.startsWith("/") ? uri : `/${uri}`));
}

/** Whether the address is the org itself or the technician's identity address. Nobody else ever gets the token. */
function isOwn(url: URL, { instance_url, id }: SignedIn): boolean {
  return url.origin === new URL(instance_url).origin || url.href === id;
}
