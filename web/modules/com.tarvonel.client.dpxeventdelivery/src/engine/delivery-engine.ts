import { KLOR, packageName, withFallback } from "#lib/utils";
import {
  declareEventBus,
  type EngineOptions,
  type EngineRoot,
  FeatureEngine,
  followWindow,
} from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { EventData } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import { translateWords } from "#toolkit/core/texts";
import { DPXEventModel } from "./event-model.ts";

/** The records that a save on another page has changed. */
export interface SavedChange {
  changedData?: { attributes?: { type?: string } }[] | null;
}

interface CalendarRoot extends EngineRoot {
  render(elementId: string): void;
  /** Called each time the events have been read. */
  run(): void;
}

const DPXEventDeliveryEngineEventBus = declareEventBus(
  "com.tarvonel.client.dpxeventdelivery.impl",
  "DPXEventDeliveryEngineEventBus",
);

/** Reads the technician's appointments, and tells the calendar's views each time it has done so. */
export class DeliveryEngineImpl extends FeatureEngine {
  /** All open calendars: a save on another page may concern each of them. */
  static readonly engines = new Set<DeliveryEngineImpl>();

  protected override readonly viewName = "DPXEVENTDELIVERY.VIEW";
  protected override readonly busClass = DPXEventDeliveryEngineEventBus;

  declare protected root?: CalendarRoot;

  readonly #logger = KLOR.getLoggingService().getLogger("DPXEVENTDELIVERY-ENGINE-IMPL");
  readonly #model = DPXEventModel.create(this);
  #loads = 0;
  /** The number of the load whose data are shown. */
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

  regenerate(): unknown {
    return this.reset();
  }

  /** Reads everything again, and then calls the views' `ready`, even if nothing could be read. */
  async refreshData(ask: object = {}): Promise<void> {
    const load = ++this.#loads;
    const read = () => request(this, "DPXEVENTDELIVERY.GET_EVENT_DATA", ask);
    const unread = "The calendar could not be read. It may not show all events.";
    const data = await withFallback(read().then(undefined, read), () => this.tellFailure(translateWords(unread)));
    const isLate = load < this.#shown;
    if (!isLate) this.#shown = load;
    this.onGetDataCompleted(isLate ? undefined : data);
  }

  /** Without new data, the calendar keeps its present ones. */
  onGetDataCompleted(data?: EventData): void {
    if (data) this.#model.processData(data);
    this.root?.run();
    this.tellReady();
  }

  /** Reads everything again when a page has saved an appointment. */
  appDataHasBeenUpdated({ changedData }: SavedChange = {}): void {
    const objects = ["Event", packageName("KLOR_Event__c")];
    if (changedData?.some(({ attributes }) => objects.includes(attributes?.type ?? ""))) void this.refreshData();
  }
}

KLOR.Package("com.tarvonel.client.dpxeventdelivery.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
