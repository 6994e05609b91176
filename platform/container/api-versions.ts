const VERSION = /(?<=\/services\/(data\/v|Soap\/\w+\/))\d+/;

/**
 * Sends requests to a version of the org's API that it still offers. Each version has an address of its own, and orgs retire
 * old ones: then requests go to the oldest that is left. That may take several attempts, since orgs may list retired ones too.
 */
export class ApiVersions {
  #oldest = 0;
  #offered?: Promise<number[]>;
  #trial?: Promise<unknown>;

  constructor(private readonly read: (address: string) => Promise<{ status: number; body: string }>) {}

  async ask<Answer extends { status: number; body: string }>(
    address: string,
    send: (address: string) => Promise<Answer>,
  ): Promise<Answer> {
    const asked = address.replace(VERSION, (version) => String(Math.max(Number(version), this.#oldest)));
    let answer = await send(asked);
    const [refused] = VERSION.exec(asked) ?? [];
    if (!refused || !isGivenUp(answer)) return answer;
    for (const version of await this.#readOffered()) {
      if (version <= Number(refused)) continue;
      answer = await send(address.replace(VERSION, String(version)));
      if (isGivenUp(answer)) continue;
      this.#oldest = Math.max(this.#oldest, version);
      break;
    }
    return answer;
  }

  /** Finds the right version with a short request before a file is sent: on a slow line, sending a file in vain takes long. */
  async prepare(address: string): Promise<void> {
    const [start = address] = /^.*\/v[\d.]+\//.exec(address) ?? [];
    this.#trial ??= this.ask(start, this.read).catch(() => {
      this.#trial = undefined; // send the file anyway; it may get through
    });
    await this.#trial;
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
