import { KLOR } from "#lib/utils";
import { View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { tellFound } from "#toolkit/toolkit";
import type { DeliveryEngineImpl, DPXSearchProcessMetaModel } from "../engine.ts";
import type { Finder, Outcome } from "./finder.ts";
import type { Criteria } from "./search-everywhere.ts";

/** Milliseconds. A search on the device that takes longer shows its progress. */
const PATIENCE = 500;

/** One of the searches, with its results. They are updated when the technician comes back to it. */
export abstract class SearchView extends View {
  protected finder?: Finder;
  /** Whether another screen was shown, on which the technician may have changed some of the records. */
  #wasLeft = false;

  protected get engine(): DeliveryEngineImpl {
    return this.deliveryEngine as DeliveryEngineImpl;
  }

  /** The search that the view was opened with. */
  get searchId(): string {
    return String(this.getOption("searchId") ?? "");
  }

  protected findSearch(searchId = this.searchId): DPXSearchProcessMetaModel | undefined {
    return this.engine.getMetaModel().find(({ processObjectId }) => processObjectId === searchId);
  }

  /** Resolves to nothing if the technician has meanwhile started another search. */
  protected async find(criteria: Criteria, includesOnline = false): Promise<Outcome | undefined> {
    if (includesOnline) this.showProgress(true);
    else KLOR.timer.job(this.#waiting, PATIENCE, () => this.isDestroyed || this.showProgress(true));
    const outcome = await this.finder!.find(criteria, includesOnline);
    if (!outcome) return undefined;
    this.showProgress(false);
    tellFound(this, this.foundCount);
    return outcome;
  }

  /** The number of results on the screen. */
  protected abstract get foundCount(): number;

  protected showProgress(_isSearching: boolean): void {
    KLOR.timer.cancelJob(this.#waiting);
  }

  get #waiting(): string {
    return `${this.getId()}.searching`;
  }

  override onShow(): void {
    if (this.#wasLeft) void this.finder?.refresh();
    this.#wasLeft = false;
  }

  override onHide(): void {
    this.#wasLeft = true;
  }

  override destroy(): void {
    this.finder?.stop();
    KLOR.timer.cancelJob(this.#waiting);
    super.destroy();
  }
}
