import { AT_ONCE } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { ConnectionUtil } from "./connection-util.ts";

const INTERVAL = 1000;

/** Asks now, without waiting for a surer answer. */
export async function isConnected(): Promise<boolean> {
  return (await ConnectionUtil.checkConnectivity(AT_ONCE.delay)) === "true";
}

/** Asks for the connection again and again, as long as somebody wants to know. */
export class ConnectionWatch {
  #timer?: ReturnType<typeof setTimeout>;
  /** Another one after each start: what an earlier one still waits for ends there. */
  #watch?: symbol;

  constructor(private readonly tell: (isConnected: boolean) => void) {}

  start(): void {
    if (this.#watch) return;
    this.#watch = Symbol();
    void this.#look(this.#watch);
  }

  async #look(watch: symbol): Promise<void> {
    const answer = await isConnected();
    if (this.#watch !== watch) return;
    this.tell(answer);
    this.#timer = setTimeout(() => void this.#look(watch), INTERVAL);
  }

  stop(): void {
    this.#watch = undefined;
    clearTimeout(this.#timer);
  }
}
