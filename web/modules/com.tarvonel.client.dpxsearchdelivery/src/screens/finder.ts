import type { SearchResultSet } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import type { DeliveryEngineImpl, DPXSearchProcessMetaModel } from "../engine.ts";
import { mergeResults, type OnlineAnswer } from "./merge-results.ts";
import { type Criteria, searchDevice, searchServer } from "./search-everywhere.ts";

/** How much was looked for, and where. */
export interface Scope {
  /** The most records of each object. */
  limit: number;
  includesOnline: boolean;
}

type Show = (results: SearchResultSet[], scope: Scope) => void;

/** What has become of a search. */
export interface Outcome {
  /** The labels of the objects for which the server has failed. */
  failed: string[];
}

/** Looks for what the technician wants. Whoever asks again hears nothing more of what they wanted before. */
export class Finder {
  criteria!: Criteria;
  #online: OnlineAnswer[] = [];
  /** Count the questions and the searches of the device, so that late answers to earlier ones are dropped. */
  #question = 0;
  #look = 0;

  constructor(
    private readonly engine: Pick<DeliveryEngineImpl, "getEventBus">,
    private readonly search: DPXSearchProcessMetaModel,
    private readonly show: Show,
  ) {}

  /**
   * Shows what the device has at once, and what the server has when it answers. Tells in the end where the server has failed, or
   * nothing when something else was asked meanwhile.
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
    if (includesOnline) await this.refresh(); // a sync may have brought some of it meanwhile
    const failed = this.search.searchDetails.filter((_, at) => at in online && !online[at]);
    return question === this.#question ? { failed: failed.map((object) => object.targetObjectLabel) } : undefined;
  }

  /** Searches the device again. What the server has said stays behind it. */
  async refresh(): Promise<void> {
    const look = ++this.#look;
    const { recordLimit: limit } = this.criteria;
    const found = await searchDevice(this.engine, this.search, this.criteria);
    if (look !== this.#look) return;
    this.show(mergeResults(this.#online, found, limit), { limit, includesOnline: this.#online.some(Boolean) });
  }

  /** Ends the search. Late answers change nothing, and what the server has said is forgotten. */
  stop(): void {
    this.#question++;
    this.#look++;
    this.#online = [];
  }
}
