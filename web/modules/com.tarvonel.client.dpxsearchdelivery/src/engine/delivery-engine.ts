import { Event } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, withFallback } from "#lib/utils";
import {
  declareEventBus,
  type EngineOptions,
  FeatureEngine,
  type Size,
} from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { SearchLimits } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import type { SearchDefinition } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { getTranslations } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import { DPXSearchMetaModel, type DPXSearchProcessMetaModel } from "./search-models.ts";

/** A screen that a module of others may bring for searches, in place of the console's views. */
interface SearchRoot {
  run(search: { keyWord?: string; processId?: string; processObjectId?: string }): void;
  render(elementId: string, isOutside: boolean): void;
  resize(size: Size): void;
  destroy?(): void;
}

const DPXSearchDeliveryEngineEventBus = declareEventBus(
  "com.tarvonel.client.dpxsearchdelivery.impl",
  "DPXSearchDeliveryEngineEventBus",
);

/** Knows the configured searches and how many results they may show. */
export class DeliveryEngineImpl extends FeatureEngine {
  protected override readonly viewName = "DPXSEARCHDELIVERY.VIEW";
  protected override readonly busClass = DPXSearchDeliveryEngineEventBus;

  declare protected root?: SearchRoot;

  /** The most results of a searched object: as the org has set it, if it has. */
  searchResultsMaxCount: string | null = null;
  defaultResultsMaxCount = 25;
  #searches?: DPXSearchMetaModel;

  constructor() {
    super();
    const [am, pm] = [this.translate("TAG0021"), this.translate("TAG0022")];
    if (am && pm) DatetimeUtil.setAmPmText(am, pm);
  }

  /** Reads the searches anew. What can't be read is missing, but keeps nobody waiting. */
  override async run(options: EngineOptions = {}): Promise<void> {
    this.options = options;
    const [searches, user, limits] = await Promise.all([
      withFallback(request(this, "DPXSEARCHDELIVERY.GET_SEARCH_INFO", {}), () => this.#tellFailure()),
      withFallback(request(this, "DPXSEARCHDELIVERY.GET_USERINFO", {}), () => undefined),
      withFallback(request(this, "DPXSEARCHDELIVERY.GET_SEARCH_RESULT_LIMIT_SETTINGS", {}), () => undefined),
    ]);
    this.onGetSearchInfoCompleted(searches ?? { lstSearchInfo: [], stringMap: [] });
    if (user) this.onGetUserInfoCompleted(user);
    this.onGetSearchResultLimitSettingsCompleted(limits ?? { maxLimit: null, defaultLimit: 25 });
    Object.assign(KLOR.getCurrentApplication() ?? {}, { defaultSearchInstance: this });
    this.createRoot(options, { metamodel: this.#searches });
    this.root?.run({
      keyWord: KLOR.getUrlParameter("KLOR_keyWord"),
      processId: KLOR.getUrlParameter("KLOR_SearchName"),
      processObjectId: KLOR.getUrlParameter("KLOR_SearchId"),
    });
    this.root?.render(KLOR.getDisplayRootId(), false);
    this.tellReady();
  }

  onResize(size: Size): void {
    this.root?.resize(size);
  }

  onGetSearchInfoCompleted(definition: SearchDefinition): void {
    this.#searches = new DPXSearchMetaModel(this, definition);
  }

  onGetUserInfoCompleted(user: UserInfo): void {
    KLOR.getClient().triggerEvent(new Event("GLOBAL.HANDLE_USER_INFO", this, user));
  }

  onGetSearchResultLimitSettingsCompleted({ maxLimit, defaultLimit }: SearchLimits): void {
    this.searchResultsMaxCount = maxLimit;
    this.defaultResultsMaxCount = defaultLimit;
  }

  /** The configured searches. */
  getMetaModel(): DPXSearchProcessMetaModel[] {
    return this.#searches?.searchInfo ?? [];
  }

  /** Empty where the technician's language has no such text. */
  translate(tag: string): string {
    return getTranslations().getDictionary("DPXSEARCH").T(tag, "");
  }

  /** Without searches the screen must not look as if none were configured. */
  #tellFailure(): undefined {
    const message = translate("TODO", "The searches could not be read. Please open them again.");
    const application = KLOR.getCurrentApplication<Application>();
    application?.getApplicationQuickMessageHandler().showQuickMessage(message, 5000, "error");
  }
}

KLOR.Package("com.tarvonel.client.dpxsearchdelivery.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
