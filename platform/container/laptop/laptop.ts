import { join } from "node:path";
import { Applications } from "#container/applications";
import type { SharedParts } from "#container/container";
import type { Files } from "#container/files";
import { derive } from "#container/installation";
import { CommandRunner } from "#container/laptop/command-runner";
import { OrgRequests } from "#container/laptop/org-requests";
import type { OrgReply } from "#container/org-reply";
import { isAnyBusy, type Page } from "#container/page";
import { closeReplaced } from "#container/page-connection";
import { SealedFile } from "#container/sealed-file";
import type { Host, PageHandler } from "#container/server";
import { Session, type SignedIn } from "#container/session";
import { type Preferences, type Workspace, Workspaces } from "#container/workspace";

const REVOKED =
  "Your remote access has been revoked. Please navigate back to the home screen to logout and re-authenticate.";

/** The laptop's container: it signs the technician in, keeps their session, and works for the pages behind `external`. */
export class Laptop implements Host {
  readonly startPage = Applications.mainPage;
  readonly entry = "external.js";
  readonly isTablet = false;
  readonly #session: Session;
  readonly #requests: OrgRequests;
  readonly #workspaces: Workspaces;
  readonly #applications = new Applications();
  /** Whose work each page shows. */
  readonly #owners = new WeakMap<Page, string>();

  constructor(private readonly shared: SharedParts) {
    const { org, network, revocations, log, dataFolder, key, timeout } = shared;
    const store = new SealedFile<SignedIn>(join(dataFolder, "session"), derive(key, "session"));
    this.#session = new Session(org, network, store, revocations);
    this.#requests = new OrgRequests(this.#session, network, timeout * 60_000, () => void this.#endRevoked());
    this.#workspaces = new Workspaces(join(dataFolder, "technicians"), key, log);
    log.secrets = () => {
      const { current } = this.#session;
      return current ? [current.access_token, current.refresh_token] : [];
    };
  }

  isOpen(): boolean {
    return this.#session.current !== undefined;
  }

  findLogin(): Promise<string | undefined> {
    return this.#session.findLogin(this.shared.gate.callback);
  }

  /** Windows of somebody who has worked here before may still be open, if nobody has read that their session is over. */
  async finishSignIn(answer: URLSearchParams): Promise<void> {
    const { pages } = this.shared;
    await this.#session.begin(answer, () => pages.size > 0);
    const left = [...pages].filter((page) => this.#isOfAnother(page));
    // an old window of the application could come back later than the one that is about to open, and take its place
    reload(left.filter(({ path }) => path !== Applications.mainPage));
    closeReplaced(left, pages);
  }

  filesOf(application: string): Files | undefined {
    const isKnown = Applications.names.some((name) => name.toLowerCase() === application);
    return isKnown && this.#session.current ? this.#workspaceOf(application).files : undefined;
  }

  workspaceAt(path: string): Workspace {
    return this.#workspaceOf(Applications.of(path));
  }

  preferences(): Preferences {
    return this.#workspaces.preferencesOf(this.#owner);
  }

  readFromOrg(uri: string): Promise<OrgReply> {
    return this.#requests.send({ uri });
  }

  applicationOf(page: Page): string {
    return Applications.of(page.path);
  }

  welcome(page: Page): PageHandler {
    const application = Applications.of(page.path);
    this.#owners.set(page, this.#owner);
    const commands = new CommandRunner({
      ...this.shared,
      page,
      application,
      applications: this.#applications,
      session: this.#session,
      requests: this.#requests,
      workspace: this.#workspaceOf(application),
      neighbour: () => this.#workspaceOf(Applications.names.find((name) => name !== application)!),
      signOut: () => this.signOut(),
      exit: () => this.shared.exit(page),
    });
    return {
      take: (header, text) => {
        if (header.kind === "command" && !this.#isOfAnother(page)) commands.take(text);
      },
      leave: () => this.#applications.leave(page),
    };
  }

  close(): void {
    this.#workspaces.close();
  }

  #workspaceOf(application: string): Workspace {
    return this.#workspaces.of(this.#owner, application.toLowerCase());
  }

  get #owner(): string {
    if (!this.#session.current) throw new Error("Nobody is signed in");
    return this.#workspaces.ownerOf(this.#session.current.login_url, this.#session.current.id);
  }

  /** Ends a session that the org has revoked, unless the technician is busy: then a later request will find out again. */
  async #endRevoked(): Promise<void> {
    const { current: revoked } = this.#session;
    const isBusy = await isAnyBusy([...this.shared.pages]);
    if (!revoked || this.#session.current !== revoked || isBusy) return; // somebody may have signed in meanwhile
    const pages = [...this.shared.pages];
    const told = Promise.race(pages.map((page) => page.tell(REVOKED))); // nobody knows which window they are looking at
    void this.#session.end();
    await told;
    reload(pages);
  }

  async signOut(): Promise<void> {
    const end = this.#session.end(); // the tokens are gone at once; telling the org may take its time
    reload(this.shared.pages);
    await end;
  }

  /** Whether somebody else has signed in since the page was opened. It must not act in their name. */
  #isOfAnother(page: Page): boolean {
    return this.isOpen() && this.#owners.get(page) !== this.#owner;
  }
}

function reload(pages: Iterable<Page>): void {
  for (const page of pages) void page.ask("reload", null);
}
