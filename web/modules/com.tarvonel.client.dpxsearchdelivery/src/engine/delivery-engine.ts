/*
 * Loads what the search screens need before they open: the configured searches, the user and the
 * result limits, asked for at the same time, each with its own fallback. Once all three have
 * settled, run stores the answers through the onGet methods, makes the engine the application's
 * defaultSearchInstance, and creates the root with the finished model. The root then gets the
 * search named in the URL and is rendered. Calling run again replaces the model.
 */
import { News } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import {
  declareEventBus,
  type EngineOptions,
  type EngineRoot,
  SearchTextsEngine,
} from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { SearchLimits } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import type { SearchDefinition } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { translateWords } from "#toolkit/core/texts";
import { DPXSearchMetaModel, type DPXSearchProcessMetaModel } from "./search-models.ts";

interface SearchRoot extends EngineRoot {
  run(search: { keyWord?: string; processId?: string; processObjectId?: string }): void;
  render(elementId: string, isOutside: boolean): void;
}

const DPXSearchDeliveryEngineEventBus = declareEventBus(
  "com.tarvonel.client.dpxsearchdelivery.impl",
  "DPXSearchDeliveryEngineEventBus",
);

/** Knows the configured searches and how many results they may show. */
export class DeliveryEngineImpl extends SearchTextsEngine {
  protected override readonly viewName = "DPXSEARCHDELIVERY.VIEW";
  protected override readonly busClass = DPXSearchDeliveryEngineEventBus;

  /**
   * Typing only: declare emits no field, so constructing the engine can't reset an inherited root
   * to undefined.
   */
  declare protected root?: SearchRoot;

  /** The greatest number of results for a searched object, if the org has set one. */
  searchResultsMaxCount: string | null = null;
  defaultResultsMaxCount = 25;
  #searches?: DPXSearchMetaModel;

  /** Reads the searches again. If that fails, the technician is told, and the list stays empty. */
  override async run(options: EngineOptions = {}): Promise<void> {
    this.options = options;
    const [searches, user, limits] = await Promise.all([
      withFallback(request(this, "DPXSEARCHDELIVERY.GET_SEARCH_INFO", {}), () =>
        this.tellFailure(translateWords("The searches could not be read. Please open them again.")),
      ),
      withFallback(request(this, "DPXSEARCHDELIVERY.GET_USERINFO", {}), () => undefined),
      withFallback(request(this, "DPXSEARCHDELIVERY.GET_SEARCH_RESULT_LIMIT_SETTINGS", {}), () => undefined),
    ]);
    // An empty definition still builds a model, so a failed reading replaces the searches of an
    // earlier run, and getMetaModel returns [].
    this.onGetSearchInfoCompleted(searches ?? { lstSearchInfo: [], stringMap: [] });
    if (user) this.onGetUserInfoCompleted(user);
    // When the limits can't be read, null and 25 overwrite whatever an earlier run had stored.
    this.onGetSearchResultLimitSettingsCompleted(limits ?? { maxLimit: null, defaultLimit: 25 });
    Object.assign(KLOR.getCurrentApplication() ?? {}, { defaultSearchInstance: this });
    // The option holds the model that #searches refers to at this moment, so
    // onGetSearchInfoCompleted has to come first.
    this.createRoot(options, { metamodel: this.#searches });
    this.root?.run({
      keyWord: KLOR.getUrlParameter("KLOR_keyWord"),
      processId: KLOR.getUrlParameter("KLOR_SearchName"),
      processObjectId: KLOR.getUrlParameter("KLOR_SearchId"),
    });
    this.root?.render(KLOR.getDisplayRootId(), false);
    this.tellReady();
  }

  onGetSearchInfoCompleted(definition: SearchDefinition): void {
    this.#searches = DPXSearchMetaModel.create(this, definition);
  }

  onGetUserInfoCompleted(user: UserInfo): void {
    KLOR.getClient().triggerEvent(new News("GLOBAL.HANDLE_USER_INFO", this, user));
  }

  onGetSearchResultLimitSettingsCompleted({ maxLimit, defaultLimit }: SearchLimits): void {
    this.searchResultsMaxCount = maxLimit;
    this.defaultResultsMaxCount = defaultLimit;
  }

  /** The configured searches. */
  getMetaModel(): DPXSearchProcessMetaModel[] {
    // Before the first run has stored a model there is nothing to list, and callers get an empty
    // array instead of undefined.
    return this.#searches?.searchInfo ?? [];
  }
}

KLOR.Package("com.tarvonel.client.dpxsearchdelivery.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
