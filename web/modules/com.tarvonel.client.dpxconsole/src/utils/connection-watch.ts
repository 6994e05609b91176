import { NO_DELAY } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { ConnectionUtil } from "./connection-util.ts";

const INTERVAL = 1000;

/** Checks the connection every second until it is stopped. */
export class ConnectionWatch {
  #timer?: ReturnType<typeof setTimeout>;
  /** A new one for each start, so that late answers to an earlier watch are ignored. */
  #watch?: symbol;

  constructor(private readonly tell: (isConnected: boolean) => void) {}

  start(): void {
    if (this.#watch) return;
    this.#watch = Symbol();
    void this.#look(this.#watch);
  }

  async #look(watch: symbol): Promise<void> {
    const answer = await ConnectionUtil.checkConnectivity(NO_DELAY);
    if (this.#watch !== watch) return;
    this.tell(answer === "true");
    this.#timer = setTimeout(() => void this.#look(watch), INTERVAL);
  }

  stop(): void {
    this.#watch = undefined;
    clearTimeout(this.#timer);
  }
}
