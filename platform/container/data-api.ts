const VERSION = /(?<=\/services\/data\/v)\d+(?=\.)/;
const GONE = 410;

/**
 * The way to an org's data API. Each version of it has an address of its own, and orgs give old ones up: then requests go to
 * the oldest that is left.
 */
export class DataApi {
  #oldest = 0;

  constructor(private readonly read: (address: string) => Promise<{ body: string }>) {}

  async ask<Answer extends { status: number }>(
    address: string,
    send: (address: string) => Promise<Answer>,
  ): Promise<Answer> {
    const asked = this.#current(address);
    const answer = await send(asked);
    if (answer.status !== GONE || !VERSION.test(address)) return answer;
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
      return Math.min(...offered.map(({ version }) => Number.parseInt(version, 10)));
    } catch {
      return this.#oldest;
    }
  }
}
