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
  protected __finder?: Finder;
  /** Whether another screen was shown, on which the technician may have changed some of the records. */
  #wasLeft = false;

  protected get __engine(): DeliveryEngineImpl {
    return this.deliveryEngine as DeliveryEngineImpl;
  }

  /** The search that the view was opened with. */
  get searchId(): string {
    return String(this.getOption("searchId") ?? "");
  }

  protected __findSearch(searchId = this.searchId): DPXSearchProcessMetaModel | undefined {
    return this.__engine.getMetaModel().find(({ processObjectId }) => processObjectId === searchId);
  }

  /** Resolves to nothing if the technician has meanwhile started another search. */
  protected async __find(criteria: Criteria, includesOnline = false): Promise<Outcome | undefined> {
    if (includesOnline) this.__showProgress(true);
    else KLOR.timer.job(this.#waiting, PATIENCE, () => this.isDestroyed || this.__showProgress(true));
    const outcome = await this.__finder!.find(criteria, includesOnline);
    if (!outcome) return undefined;
    this.__showProgress(false);
    tellFound(this, this.__foundCount);
    return outcome;
  }

  /** The number of results on the screen. */
  protected abstract get __foundCount(): number;

  protected __showProgress(_isSearching: boolean): void {
    KLOR.timer.cancelJob(this.#waiting);
  }

  get #waiting(): string {
    return `${this.getId()}.searching`;
  }

  override onShow(): void {
    if (this.#wasLeft) void this.__finder?.refresh();
    this.#wasLeft = false;
  }

  override onHide(): void {
    this.#wasLeft = true;
  }

  override destroy(): void {
    this.__finder?.stop();
    KLOR.timer.cancelJob(this.#waiting);
    super.destroy();
  }
}
