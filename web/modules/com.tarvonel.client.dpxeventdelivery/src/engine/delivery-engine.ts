import { Event } from "#lib/api";
import { KLOR, packageName, withFallback } from "#lib/utils";
import {
  type AbstractSync,
  declareEventBus,
  type EngineOptions,
  FeatureEngine,
  followWindow,
  type Size,
} from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type { Application } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import { translate } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { EventData } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import { DPXEventModel } from "./event-model.ts";

/** What a save on another page has changed. */
export interface SavedChange {
  changedData?: { attributes?: { type?: string } }[];
}

/** A screen that a module of others may bring for the calendar, in place of the console's views. */
interface CalendarRoot {
  render(elementId: string): void;
  /** The events are there, or there anew. */
  run(): void;
  resize(size: Size): void;
  destroy?(): void;
}

const DPXEventDeliveryEngineEventBus = declareEventBus(
  "com.tarvonel.client.dpxeventdelivery.impl",
  "DPXEventDeliveryEngineEventBus",
);

/** Reads the technician's appointments, and tells the calendar's views each time that they are there anew. */
export class DeliveryEngineImpl extends FeatureEngine {
  /** All that are there: a save elsewhere may concern each of them. */
  static readonly engines = new Set<DeliveryEngineImpl>();

  protected override readonly viewName = "DPXEVENTDELIVERY.VIEW";
  protected override readonly busClass = DPXEventDeliveryEngineEventBus;

  declare protected root?: CalendarRoot;

  readonly #logger = KLOR.getLoggingService().getLogger("DPXEVENTDELIVERY-ENGINE-IMPL");
  readonly #model = new DPXEventModel(this);
  #loads = 0;
  /** The load whose answer is shown. */
  #shown = 0;

  constructor() {
    super();
    DeliveryEngineImpl.engines.add(this);
  }

  override destroy(): void {
    DeliveryEngineImpl.engines.delete(this);
  }

  getDataModel(): DPXEventModel {
    return this.#model;
  }

  override run(options: EngineOptions = {}): Promise<void> {
    this.#logger.info("Running event delivery engine");
    this.createRoot(options, { dataModel: this.#model });
    if (this.root && !options.onReady) {
      this.root.render(KLOR.getDisplayRootId());
      followWindow(this);
    }
    return this.refreshData();
  }

  /** Runs again with the same options. */
  regenerate(): Promise<void> {
    this.root?.destroy?.();
    return this.run(this.options);
  }

  /** Reads everything again. The views hear of it in their `ready`, also when nothing could be read. */
  async refreshData(ask: object = {}): Promise<void> {
    const load = ++this.#loads;
    const read = () => request(this, "DPXEVENTDELIVERY.GET_EVENT_DATA", ask);
    const data = await withFallback(read().then(undefined, read), () => this.#tellFailure());
    const isLate = load < this.#shown;
    if (!isLate) this.#shown = load;
    this.onGetDataCompleted(isLate ? undefined : data);
  }

  /** Without data the calendar keeps what it has. */
  onGetDataCompleted(data?: EventData): void {
    if (data) this.#model.processData(data);
    this.root?.run();
    this.tellReady();
  }

  onResize(size: Size): void {
    this.root?.resize(size);
  }

  /** Reads everything again when a page has saved an appointment. */
  appDataHasBeenUpdated({ changedData = [] }: SavedChange = {}): void {
    const objects = ["Event", packageName("KLOR_Event__c")];
    if (changedData.some(({ attributes }) => objects.includes(attributes?.type ?? ""))) void this.refreshData();
  }

  /** While an appointment is edited, no purge and no reminder comes up. */
  blockSyncPopUp(): void {
    this.#tellSynchronizer("EDITMODE_IN");
  }

  allowSyncPopUp(): void {
    this.#tellSynchronizer("EDITMODE_OUT");
  }

  /** A calendar without events must not look like a day off. */
  #tellFailure(): undefined {
    const message = translate("TODO", "The calendar could not be read. It may not show all events.");
    this.#application?.getApplicationQuickMessageHandler().showQuickMessage(message, 5000, "error");
  }

  get #application(): Application | null | undefined {
    return KLOR.getCurrentApplication<Application>();
  }

  #tellSynchronizer(event: string): void {
    const synchronizer: AbstractSync | undefined = this.#application?.getSyncImpl();
    synchronizer?.triggerEvent(new Event(event, this, {}));
  }
}

KLOR.Package("com.tarvonel.client.dpxeventdelivery.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
