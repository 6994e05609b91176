import { join } from "node:path";
import { ApiVersions } from "#container/api-versions";
import type { SharedParts } from "#container/container";
import type { Files } from "#container/files";
import { derive } from "#container/installation";
import { Logins, type Tokens } from "#container/logins";
import { type OrgReply, replyTo } from "#container/org-reply";
import type { Page } from "#container/page";
import type { Connection, Device } from "#container/page/bridge-types";
import { CallRunner } from "#container/phone/call-runner";
import { Renewals } from "#container/phone/renewals";
import type { PhoneSignIn } from "#container/phone/services";
import { SealedFile } from "#container/sealed-file";
import type { Host, PageHandler } from "#container/server";
import { type Colleague, Turns } from "#container/turns";
import { type Preferences, type Workspace, Workspaces } from "#container/workspace";

const APPLICATION = "device";
/** The owner of the workspace that pages use before anybody has signed in. */
const NOBODY = "nobody";

/** The container of a phone or tablet: the page signs the technician in and reaches the device through `nativeBridge`. */
export class Phone implements Host {
  readonly startPage: string;
  readonly entry = "native-bridge.js";
  readonly #workspaces: Workspaces;
  readonly #signIn: PhoneSignIn;
  readonly #logins: Logins;
  readonly #turns = new Turns();
  readonly #versions = new ApiVersions((uri) => this.#read(uri));
  /** What the sign-in that counts began with. */
  #latest?: Tokens;
  readonly #lastOwner: SealedFile<string>;
  /** The owner of the open workspace: the last technician who signed in, until they sign out. */
  #owner: string;
  #connection: Connection;
  /** Pages expect to hear at once when the connection is lost; a laptop has to be asked. */
  readonly #watch = setInterval(() => this.#tellConnection(), 500).unref();

  constructor(
    private readonly shared: SharedParts,
    readonly isTablet: boolean,
  ) {
    this.startPage = isTablet ? "/unified-index.html" : "/android-index.html";
    this.#connection = shared.network.connection();
    this.#workspaces = new Workspaces(join(shared.dataFolder, "technicians"), shared.key, shared.log);
    this.#logins = new Logins(shared.org, shared.network, shared.revocations);
    this.#lastOwner = new SealedFile(join(shared.dataFolder, "technician"), derive(shared.key, "technician"));
    this.#owner = this.#lastOwner.read() ?? NOBODY;
    this.#signIn = {
      loginUrl: shared.org.address,
      clientId: shared.org.clientId,
      timeout: shared.timeout,
      tokens: {},
      renewals: new Renewals(),
      revocations: shared.revocations,
      forget: () => this.#forget(),
    };
  }

  /** The start page finds out by itself whether the technician has to sign in. */
  isOpen(): boolean {
    return true;
  }

  findLogin(): Promise<string | undefined> {
    return this.#logins.begin(this.shared.gate.callback);
  }

  /** Opens this technician's workspace for the pages, unless another sign-in counts. The next page asks for the tokens. */
  async finishSignIn(answer: URLSearchParams): Promise<void> {
    const turn = this.#turns.take();
    const tokens = await this.#logins.finish(answer);
    const owner = this.#workspaces.ownerOf(this.shared.org.address, tokens.id);
    try {
      if (!this.#turns.counts(turn, this.#colleagueOf(owner))) return;
      const { refresh_token: earlier } = this.#signIn.tokens;
      this.#signIn.tokens = this.#latest = tokens;
      this.#owner = owner;
      this.#lastOwner.writeIfPossible(owner);
      // a page that is open may be storing the earlier tokens
      if (this.shared.pages.size === 0) this.#drop(earlier);
    } finally {
      this.#drop(tokens.refresh_token);
    }
  }

  #colleagueOf(owner: string): Colleague | undefined {
    if (this.#owner === owner || this.#owner === NOBODY) return undefined;
    return { name: this.#nameOfOwner(), isAtWork: this.shared.pages.size > 0 };
  }

  /** Only the owner's pages know it. */
  #nameOfOwner(): string | undefined {
    try {
      const [user] = this.#workspace.database.read("SELECT User_Name FROM kloro_User");
      return user && String(user["User_Name"]);
    } catch {
      return undefined; // they have signed in, but no page has stored it yet
    }
  }

  /** Ends a sign-in at the org, unless it counts: an org may give the same refresh token again. */
  #drop(token: string | undefined): void {
    if (token && token !== this.#latest?.refresh_token) void this.shared.revocations.revoke(token);
  }

  /** The page ends the sign-in that it has stored. Here end those that no page will ever store. */
  #forget(): void {
    const { tokens, renewals } = this.#signIn;
    this.#latest = undefined;
    this.#drop(tokens.refresh_token);
    renewals.giveUp((token) => this.#drop(token));
    this.#signIn.tokens = {};
    this.#owner = NOBODY;
    this.#lastOwner.remove();
  }

  filesOf(application: string): Files | undefined {
    return application === APPLICATION ? this.#workspace.files : undefined;
  }

  workspaceAt(): Workspace {
    return this.#workspace;
  }

  preferences(): Preferences {
    return this.#workspaces.preferencesOf(this.#owner);
  }

  /** The page can't be asked for its token while it waits, so this takes the one that it has stored. */
  readFromOrg(uri: string): Promise<OrgReply> {
    return this.#versions.ask(uri, (address) => this.#read(address));
  }

  async #read(uri: string): Promise<OrgReply> {
    const { network, timeout, org } = this.shared;
    const stored = "SELECT Instance_Url AS place, Access_Token AS token FROM kloro_Connection WHERE Login_Url = ?";
    const [connection] = this.#workspace.database.read(stored, [org.address]);
    if (!connection) throw new Error("Nobody is signed in");
    const headers = { Authorization: `OAuth ${connection["token"]}` };
    return replyTo(network, {
      url: `${connection["place"]}${uri}`,
      method: "GET",
      headers,
      timeout: timeout * 60_000,
    });
  }

  applicationOf(): string {
    return APPLICATION;
  }

  welcome(page: Page): PageHandler {
    const calls = new CallRunner({
      ...this.shared,
      page,
      workspace: this.#workspace,
      signIn: this.#signIn,
      exit: () => this.shared.exit(page),
    });
    // a laptop in the same folder has a database of its own: if the org took both for one device, each would overwrite the
    // other's changes
    const uuid = `${this.shared.deviceId}-mobile`;
    const device: Device = { platform: "Android", uuid, model: "Container", version: process.versions.node };
    page.send({ kind: "ready", device, connection: this.shared.network.connection() });
    return {
      take: (header, text) => {
        if (header.kind === "call") void calls.take(header, text);
      },
      leave: () => undefined,
    };
  }

  close(): void {
    clearInterval(this.#watch);
    this.#workspaces.close();
  }

  #tellConnection(): void {
    const connection = this.shared.network.connection();
    if (connection === this.#connection) return;
    this.#connection = connection;
    for (const page of this.shared.pages) page.send({ kind: "reception", connection });
  }

  get #workspace(): Workspace {
    return this.#workspaces.of(this.#owner, APPLICATION);
  }
}
