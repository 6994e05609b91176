import { BaseObject, type Event, type EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";
import { Responder } from "#modules/com.tarvonel.client.mvc/src/api";

/** Sends several requests at once over one bus, and calls one handler when all of them are answered. */
export class EventCollection extends BaseObject {
  readonly #items: EventCollectionItem[] = [];
  #pending = 0;
  #onAnswered?: (collection: EventCollection) => void;
  #onFault?: (collection: EventCollection, item: EventCollectionItem) => void;

  constructor(
    private readonly eventBus: EventDispatcher,
    events: Event[] = [],
  ) {
    super();
    for (const event of events) this.addEvent(event);
  }

  addEvent(event: Event): void {
    this.#items.push(new EventCollectionItem(event, this));
  }

  /** Calls the fault handler once, for the first request that fails. The other handler is then never called. */
  triggerAll(
    handler?: (collection: EventCollection) => void,
    context?: unknown,
    onFault?: (collection: EventCollection, item: EventCollectionItem) => void,
  ): void {
    this.#onAnswered = handler?.bind(context);
    this.#onFault = onFault?.bind(context);
    // counted before any request is fired, since answers from memory come at once
    this.#pending += this.#items.length;
    for (const item of this.#items) item.trigger();
  }

  handleResponse(_item: EventCollectionItem): void {
    if (--this.#pending === 0) this.#onAnswered?.(this);
  }

  /** Returns false if there is no handler for faults. */
  handleFault(item: EventCollectionItem): boolean {
    const handler = this.#onFault;
    if (!handler) return false;
    this.#onFault = () => undefined;
    handler(this, item);
    return true;
  }

  getEventBus(): EventDispatcher {
    return this.eventBus;
  }

  items(): EventCollectionItem[] {
    return this.#items;
  }
}

/** One request of a collection, and its answer. */
export class EventCollectionItem extends Responder {
  response: unknown;

  constructor(
    private readonly event: Event,
    readonly itemParent: EventCollection,
  ) {
    super();
    Object.assign(event.data as object, { responder: this });
  }

  trigger(): void {
    this.itemParent.getEventBus().triggerEvent(this.event);
  }

  type(): string | undefined {
    return this.event.type;
  }

  getEventObj(): Event {
    return this.event;
  }

  override result(data: unknown): void {
    this.response = data;
    this.itemParent.handleResponse(this);
  }

  override fault(): void {
    const message = `Error during event <${this.event.type}>`;
    KLOR.getLoggingService().getLogger().error(message);
    if (!this.itemParent.handleFault(this)) throw new Error(message);
  }
}

const utils = KLOR.Package("com.tarvonel.client.dpxconsole.utils");
utils.Class("EventCollection", EventCollection);
utils.Class("EventCollectionItem", EventCollectionItem);
