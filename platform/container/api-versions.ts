const VERSION = /(?<=\/services\/(data\/v|Soap\/\w+\/))\d+/;

/**
 * Sends requests to a version of the org's API that it still offers. Each version has an address of its own, and orgs retire
 * old ones: then requests go to the oldest that is left. That may take several attempts, since orgs may list retired ones too.
 */
export class ApiVersions {
  #oldest = 0;
  #offered?: Promise<number[]>;
  /** The first request to each version. It finds out for all others whether the org still offers that version. */
  readonly #first = new Map<string, Promise<unknown>>();

  constructor(private readonly read: (address: string) => Promise<{ status: number; body: string }>) {}

  async ask<Answer extends { status: number; body: string }>(
    address: string,
    send: (address: string) => Promise<Answer>,
  ): Promise<Answer> {
    const [version] = VERSION.exec(address) ?? [];
    if (!version) return send(address);
    const first = this.#first.get(version);
    if (first) {
      await first;
      return this.#send(address, send);
    }
    const answer = this.#send(address, send);
    const found = answer.then(
      () => undefined,
      () => void this.#first.delete(version), // without an answer, the next request tries again
    );
    this.#first.set(version, found);
    return answer;
  }

  /** Finds the right version with a short request before a file is sent or fetched: on a slow line, the file itself would take long. */
  async prepare(address: string): Promise<void> {
    const [start = address] = /^.*\/v[\d.]+\//.exec(address) ?? [];
    const [version = ""] = VERSION.exec(address) ?? [];
    // without an answer, try the file anyway; it may get through
    await (this.#first.get(version) ?? this.ask(start, this.read).catch(() => {}));
  }

  async #send<Answer extends { status: number; body: string }>(
    address: string,
    send: (address: string) => Promise<Answer>,
  ): Promise<Answer> {
    const asked = address.replace(VERSION, (version) => String(Math.max(Number(version), this.#oldest)));
    let answer = await send(asked);
    if (!isGivenUp(answer)) return answer;
    const refused = Number(VERSION.exec(asked)![0]);
    for (const version of await this.#readOffered()) {
      if (version <= refused) continue;
      answer = await send(address.replace(VERSION, String(version)));
      if (isGivenUp(answer)) continue;
      this.#oldest = Math.max(this.#oldest, version);
      break;
    }
    return answer;
  }

  /** The versions that the org lists, oldest first. Empty while the org is in trouble and returns an error instead. */
  async #readOffered(): Promise<number[]> {
    this.#offered ??= this.read("/services/data/").then(({ body }) => versionsIn(body));
    const offered = await this.#offered.catch(() => []);
    if (offered.length === 0) this.#offered = undefined;
    return offered;
  }
}

function versionsIn(list: string): number[] {
  const offered: { version: string }[] = JSON.parse(list);
  const versions = offered.map(({ version }) => Number.parseInt(version, 10));
  return versions.filter(Number.isFinite).sort((a, b) => a - b);
}

/** Whether the org has retired the version. SOAP services report it only in the text of an error. */
function isGivenUp({ status, body }: { status: number; body: string }): boolean {
  return status === 410 || (status === 500 && body.includes("UNSUPPORTED_API_VERSION"));
}
