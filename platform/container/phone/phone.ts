import { join } from "node:path";
import type { Base } from "#container/container";
import type { Files } from "#container/files";
import { derive } from "#container/installation";
import { Logins, type Tokens } from "#container/logins";
import type { Page } from "#container/page";
import type { Connection, Device } from "#container/page/bridge-types";
import { PhoneHost } from "#container/phone/host";
import type { PhoneSignIn } from "#container/phone/services";
import { SealedFile } from "#container/sealed-file";
import type { Host, Visitor } from "#container/server";
import { type Preferences, type Workspace, Workspaces } from "#container/workspace";

const APPLICATION = "device";
/** The owner of the workspace for pages before anybody has signed in. */
const NOBODY = "nobody";

/** The container of a phone or tablet: the page signs the technician in and reaches the device through `nativeBridge`. */
export class Phone implements Host {
  readonly startPage: string;
  readonly entry = "native-bridge.js";
  readonly #workspaces: Workspaces;
  readonly #signIn: PhoneSignIn;
  readonly #logins: Logins;
  readonly #lastOwner: SealedFile<string>;
  /** Whose workspace is open: that of whoever has signed in last, until they sign out. */
  #owner: string;
  #tokens: Partial<Tokens> = {};
  #connection: Connection;
  /** A device tells at once that its connection is gone; a laptop has to be asked. */
  readonly #watch = setInterval(() => this.#tellConnection(), 500).unref();

  constructor(
    private readonly base: Base,
    readonly isTablet: boolean,
  ) {
    this.startPage = isTablet ? "/unified-index.html" : "/android-index.html";
    this.#connection = base.network.connection();
    this.#workspaces = new Workspaces(join(base.dataFolder, "technicians"), base.key, base.log);
    this.#logins = new Logins(base.org, base.network);
    this.#lastOwner = new SealedFile(join(base.dataFolder, "technician"), derive(base.key, "technician"));
    this.#owner = this.#lastOwner.read() ?? NOBODY;
    this.#signIn = {
      loginUrl: base.org.address,
      clientId: base.org.clientId,
      timeout: base.timeout,
      takeTokens: () => {
        const tokens = this.#tokens;
        this.#tokens = {};
        return tokens;
      },
      forget: () => {
        this.#tokens = {};
        this.#owner = NOBODY;
        this.#lastOwner.remove();
      },
    };
  }

  /** The start page finds out by itself whether the technician has to sign in. */
  isOpen(): boolean {
    return true;
  }

  findLogin(): Promise<string | undefined> {
    return this.#logins.begin(this.base.gate.callback);
  }

  /** From now on pages work in the workspace of this technician. The next page asks for the tokens. */
  async finishSignIn(answer: URLSearchParams): Promise<void> {
    const tokens = await this.#logins.finish(answer);
    this.#owner = this.#workspaces.ownerOf(this.base.org.address, tokens.id);
    this.#lastOwner.write(this.#owner);
    this.#tokens = tokens;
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

  applicationOf(): string {
    return APPLICATION;
  }

  welcome(page: Page): Visitor {
    const host = new PhoneHost({
      ...this.base,
      page,
      workspace: this.#workspace,
      signIn: this.#signIn,
      exit: () => this.base.exit(page),
    });
    // a laptop in the same folder has a database of its own: if the org took both for one device, each would overwrite the other's changes
    const uuid = `${this.base.deviceId}-mobile`;
    const device: Device = { platform: "Android", uuid, model: "Container", version: process.versions.node };
    page.send({ kind: "ready", device, connection: this.base.network.connection() });
    return {
      take: (header, text) => {
        if (header.kind === "call") void host.take(header, text);
      },
      leave: () => undefined,
    };
  }

  close(): void {
    clearInterval(this.#watch);
    this.#workspaces.close();
  }

  #tellConnection(): void {
    const connection = this.base.network.connection();
    if (connection === this.#connection) return;
    this.#connection = connection;
    for (const page of this.base.pages) page.send({ kind: "reception", connection });
  }

  get #workspace(): Workspace {
    return this.#workspaces.of(this.#owner, APPLICATION);
  }
}
