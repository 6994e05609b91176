import { reportFailure } from "#lib/api/failures";
import { BaseObject } from "#lib/api/object";
import { KLOR } from "#lib/utils";

/** Something that happened, or a request: what, from whom, and the data that belong to it. */
export class Event<Data = unknown> extends BaseObject {
  constructor(
    public type?: string,
    public target?: object,
    public data?: Data,
  ) {
    super();
  }
}

/** Tells of something that has already happened. A handler that fails stops neither the other handlers nor the one who tells. */
export class News<Data = unknown> extends Event<Data> {}

/** Called with the event; `this` is the context that it was bound with. */
export type EventHandler<E extends Event = Event, Context = unknown> = (this: Context, event: E) => void;

interface Binding {
  handler: EventHandler;
  context: unknown;
}

/** The base of every event bus. Events reach their handlers synchronously, in the order of binding. */
export class EventDispatcher extends BaseObject {
  /** By event type. A list is replaced, never changed, so that a dispatch under way goes on over the one it began with. */
  protected eventHandlers = new Map<string, readonly Binding[]>();

  bind<E extends Event, Context = undefined>(type: string, handler: EventHandler<E, Context>, context?: Context): void {
    const binding = { handler: handler as unknown as EventHandler, context };
    this.eventHandlers.set(type, [...(this.eventHandlers.get(type) ?? []), binding]);
  }

  /** Removes every binding of the handler for that type, whatever its context. */
  unbind<E extends Event, Context = unknown>(
    type: string,
    handler: EventHandler<E, Context>,
    _context?: Context,
  ): void {
    this.#keep(type, (binding) => binding.handler !== (handler as unknown));
  }

  unbindContext(context: unknown): void {
    for (const type of this.eventHandlers.keys()) this.#keep(type, (binding) => binding.context !== context);
  }

  /** Whether anybody would hear of an event of that type. */
  isBound(type: string): boolean {
    return Boolean(this.eventHandlers.get(type)?.length);
  }

  /** From now on both have one list: whatever is bound or fired on one of them reaches the other. */
  shareHandlers(other: EventDispatcher): void {
    if (other.eventHandlers === this.eventHandlers) return;
    for (const [type, bindings] of other.eventHandlers) {
      this.eventHandlers.set(type, [...(this.eventHandlers.get(type) ?? []), ...bindings]);
    }
    other.eventHandlers = this.eventHandlers;
  }

  triggerEvent(event: Event): void {
    const bindings = this.eventHandlers.get(event.type ?? "");
    if (!bindings) return;
    for (const { handler, context } of bindings) {
      if (context || event instanceof News) callWithin(context, handler, event);
      else handler.call(undefined, event);
    }
  }

  #keep(type: string, wanted: (binding: Binding) => boolean): void {
    const bindings = this.eventHandlers.get(type);
    if (bindings) this.eventHandlers.set(type, bindings.filter(wanted));
  }
}

/** One listener's failure must not keep the event from the others. */
function callWithin(context: unknown, handler: EventHandler, event: Event): void {
  try {
    handler.call(context, event);
  } catch (error) {
    reportFailure(error);
  }
}

const api = KLOR.Package("com.tarvonel.client.lib.api");
api.Class("Event", Event);
api.Class("EventDispatcher", EventDispatcher);
