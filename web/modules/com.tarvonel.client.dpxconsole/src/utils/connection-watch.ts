import { ConnectionUtil } from "./connection-util.ts";

const INTERVAL = 1000;

/** Answers at once: somebody has tapped a button. */
export async function isConnected(): Promise<boolean> {
  return (await ConnectionUtil.checkConnectivity(1)) === "true";
}

/** Asks for the connection again and again, as long as somebody wants to know. */
export class ConnectionWatch {
  #timer?: ReturnType<typeof setTimeout>;
  #isOn = false;

  constructor(private readonly tell: (isConnected: boolean) => void) {}

  start(): void {
    if (this.#isOn) return;
    this.#isOn = true;
    void this.#look();
  }

  async #look(): Promise<void> {
    const answer = await isConnected();
    if (!this.#isOn) return;
    this.tell(answer);
    this.#timer = setTimeout(() => void this.#look(), INTERVAL);
  }

  stop(): void {
    this.#isOn = false;
    clearTimeout(this.#timer);
  }
}
