import type { SearchResultSet } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import type { DeliveryEngineImpl, DPXSearchProcessMetaModel } from "../engine.ts";
import type { OnlineAnswer } from "./merge-results.ts";
import { type Criteria, searchDevice, searchServer } from "./search-everywhere.ts";

/** Shows what the device has found, and what the server has, if it was asked. */
type Show = (local: SearchResultSet[], online: OnlineAnswer[]) => void;

/** The result of a search. */
export interface Outcome {
  /** The labels of the objects that the server has failed to search. */
  failed: string[];
}

/** Runs a search. A new one cancels the one before. */
export class Finder {
  criteria!: Criteria;
  #online: OnlineAnswer[] = [];
  /** Count the searches, and the readings of the device, so that late answers to earlier ones are dropped. */
  #question = 0;
  #look = 0;

  constructor(
    private readonly engine: Pick<DeliveryEngineImpl, "getEventBus">,
    private readonly search: DPXSearchProcessMetaModel,
    private readonly show: Show,
  ) {}

  /**
   * Shows the results from the device at once, and those from the server when they arrive. Resolves to the objects for which
   * the server has failed, or to nothing if another search has begun meanwhile.
   */
  async find(criteria: Criteria, includesOnline: boolean): Promise<Outcome | undefined> {
    const question = ++this.#question;
    this.criteria = criteria;
    this.#online = [];
    const fromServer = includesOnline && searchServer(this.engine, this.search, criteria);
    await this.refresh();
    const online = (await fromServer) || [];
    if (question !== this.#question) return undefined;
    this.#online = online;
    if (includesOnline) await this.refresh(); // a sync may have brought some of these records meanwhile
    const failed = this.search.searchDetails.filter((_, at) => at in online && !online[at]);
    return question === this.#question ? { failed: failed.map((object) => object.targetObjectLabel) } : undefined;
  }

  /** Searches the device again. The results from the server stay below. */
  async refresh(): Promise<void> {
    const look = ++this.#look;
    const found = await searchDevice(this.engine, this.search, this.criteria);
    if (look === this.#look) this.show(found, this.#online);
  }

  /** Whether the server has answered, too. */
  get includesOnline(): boolean {
    return this.#online.some(Boolean);
  }

  /** Ends the search. Late answers change nothing, and the server's results are forgotten. */
  stop(): void {
    this.#question++;
    this.#look++;
    this.#online = [];
  }
}
