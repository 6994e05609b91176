import { KLOR } from "#lib/utils";

const EVERY = 5000;

interface Listener {
  checkConnectivity(): PromiseLike<boolean>;
  /** Called when the second check in a row has failed. */
  onConnectionLost(isBackground: boolean): void;
  onConnectionFound(): void;
}

/** Watches the connection during a run. One failed check doesn't count if the next one succeeds. */
export class ConnectivityMonitor {
  readonly #logger = KLOR.getLoggingService().getLogger("CONSOLE-SYNC-IMPL");
  /** Whether the run was begun by the schedule or a save, and not by the technician. */
  isBackground = false;
  #timer?: ReturnType<typeof setInterval>;
  #isDoubtful = false;

  constructor(private readonly listener: Listener) {}

  start(isBackground = false): void {
    this.#isDoubtful = false;
    if (this.#timer) return;
    this.isBackground = isBackground;
    this.#timer = setInterval(() => void this.#check(), EVERY);
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  /** Sets whether the next failed check is enough to report a lost connection. */
  doubt(isDoubtful = true): void {
    this.#isDoubtful = isDoubtful;
  }

  async #check(): Promise<void> {
    const timer = this.#timer;
    const isConnected = await this.listener.checkConnectivity();
    if (this.#timer !== timer) return; // stopped meanwhile
    const wasDoubtful = this.#isDoubtful;
    this.#isDoubtful = !isConnected;
    if (!isConnected) this.#logger.info(`Connection status: ${wasDoubtful ? "Still disconnected" : "Disconnected"}`);
    if (!isConnected && wasDoubtful) {
      this.#isDoubtful = false;
      this.listener.onConnectionLost(this.isBackground);
    } else if (isConnected && wasDoubtful) {
      this.#logger.info("Connection status: Re-connected");
      this.listener.onConnectionFound();
    }
  }
}
