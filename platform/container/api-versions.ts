const VERSION = /(?<=\/services\/(data\/v|Soap\/\w+\/))\d+/;

/**
 * The versions of an org's API have addresses of their own. Orgs give old ones up: then requests go to the oldest left. That may
 * take several attempts, since an org may still list those that it has given up.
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

  /** Finds out with a short question before a file sets out: it would go in vain first, and take its time on a slow line. */
  async prepare(address: string): Promise<void> {
    const [start = address] = /^.*\/v[\d.]+\//.exec(address) ?? [];
    this.#trial ??= this.ask(start, this.read).catch(() => {
      this.#trial = undefined; // the file may get through all the same
    });
    await this.#trial;
  }

  /** From the oldest on; none while the org is in trouble, and lists its errors in their place. */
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

/** SOAP services put it into words. */
function isGivenUp({ status, body }: { status: number; body: string }): boolean {
  return status === 410 || (status === 500 && body.includes("UNSUPPORTED_API_VERSION"));
}
