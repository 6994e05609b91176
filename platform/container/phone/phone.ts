import { isDeepStrictEqual } from "node:util";
import type { Base } from "#container/container";
import type { Files } from "#container/files";
import { derive } from "#container/installation";
import type { Page } from "#container/page";
import type { Device } from "#container/page/bridge-types";
import type { Reception } from "#container/page/wire";
import { PhoneHost } from "#container/phone/host";
import type { PhoneSignIn } from "#container/phone/services";
import type { Host, Visitor } from "#container/server";
import type { Tokens } from "#container/session";
import { type Workspace, Workspaces } from "#container/workspace";

const APPLICATION = "device";

/** The container of a phone or tablet: the page signs the technician in and reaches the device through `nativeBridge`. */
export class Phone implements Host {
  readonly startPages: Host["startPages"];
  readonly #workspaces: Workspaces;
  readonly #signIn: PhoneSignIn;
  #tokens: Partial<Tokens> = {};
  #isLoginExpected = false;
  #reception: Reception;
  /** A device tells at once that its connection is gone; a laptop has to be asked. */
  readonly #watch = setInterval(() => this.#tellReception(), 500).unref();

  constructor(
    private readonly base: Base,
    readonly isTablet: boolean,
  ) {
    this.startPages = [isTablet ? "/unified-index.html" : "/android-index.html"];
    this.#reception = base.network.reception();
    this.#workspaces = new Workspaces(base.dataFolder, derive(base.key, "database"), base.log);
    this.#signIn = {
      loginUrl: base.org.address,
      clientId: base.org.clientId,
      callbackUrl: () => `${base.origin}/signed-in`,
      timeout: base.timeout,
      expect: () => {
        this.#isLoginExpected = true;
      },
      takeTokens: () => {
        const tokens = this.#tokens;
        this.#tokens = {};
        return tokens;
      },
      forget: () => {
        this.#tokens = {};
      },
    };
  }

  /** The start page finds out by itself whether the technician has to sign in. */
  async findLogin(): Promise<undefined> {
    return undefined;
  }

  async finishSignIn(answer: URLSearchParams): Promise<void> {
    if (!this.#isLoginExpected) throw new Error("Nobody has asked to sign in");
    this.#tokens = Object.fromEntries(answer);
    this.#isLoginExpected = false;
  }

  filesOf(application: string): Files | undefined {
    return application === APPLICATION ? this.#workspace.files : undefined;
  }

  welcome(page: Page): Visitor {
    const host = new PhoneHost({
      ...this.base,
      page,
      workspace: this.#workspace,
      signIn: this.#signIn,
      exit: () => this.base.exit(page),
    });
    const { deviceId: uuid } = this.base;
    const device: Device = { platform: "Android", uuid, model: "Container", version: process.versions.node };
    page.send({ kind: "ready", device, ...this.#reception });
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

  #tellReception(): void {
    const reception = this.base.network.reception();
    if (isDeepStrictEqual(reception, this.#reception)) return;
    this.#reception = reception;
    for (const page of this.base.pages) page.send({ kind: "reception", ...reception });
  }

  get #workspace(): Workspace {
    return this.#workspaces.of(APPLICATION, APPLICATION);
  }
}
