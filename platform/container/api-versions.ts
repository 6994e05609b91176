const VERSION = /(?<=\/services\/(data\/v|Soap\/\w+\/))\d+/;

/** The versions of an org's API have addresses of their own. Orgs give old ones up: then requests go to the oldest left. */
export class ApiVersions {
  #oldest = 0;

  constructor(private readonly read: (address: string) => Promise<{ body: string }>) {}

  async ask<Answer extends { status: number; body: string }>(
    address: string,
    send: (address: string) => Promise<Answer>,
  ): Promise<Answer> {
    const asked = this.#current(address);
    const answer = await send(asked);
    if (!VERSION.test(address) || !isGivenUp(answer)) return answer;
    if (this.#current(address) === asked) this.#oldest = await this.#readOldest(); // another request may have done so
    const left = this.#current(address);
    return left === asked ? answer : send(left);
  }

  #current(address: string): string {
    return address.replace(VERSION, (version) => String(Math.max(Number(version), this.#oldest)));
  }

  async #readOldest(): Promise<number> {
    try {
      const offered: { version: string }[] = JSON.parse((await this.read("/services/data/")).body);
      const oldest = Math.min(...offered.map(({ version }) => Number.parseInt(version, 10)));
      return Number.isFinite(oldest) ? oldest : this.#oldest; // orgs also list their errors
    } catch {
      return this.#oldest;
    }
  }
}

/** SOAP services put it into words. */
function isGivenUp({ status, body }: { status: number; body: string }): boolean {
  return status === 410 || (status === 500 && body.includes("UNSUPPORTED_API_VERSION"));
}
