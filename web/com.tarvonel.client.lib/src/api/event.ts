import { reportFailure } from "#lib/api/failures";
import { BaseObject } from "#lib/api/object";
import { KLOR } from "#lib/utils";

/** Something that has happened, or a request: its type, its sender, and its data. */
export class Event<Data = unknown> extends BaseObject {
  constructor(
    public type?: string,
    public target?: object,
    public data?: Data,
  ) {
    super();
  }
}

/** Reports something that has already happened. If a handler fails, the other handlers and the sender continue. */
export class News<Data = unknown> extends Event<Data> {}

/** Called with the event; `this` is the context that it was bound with. */
export type EventHandler<E extends Event = Event, Context = unknown> = (this: Context, event: E) => void;

interface Binding {
  handler: EventHandler;
  context: unknown;
}

/** The base of every event bus. Handlers are called synchronously, in the order of binding. */
export class EventDispatcher extends BaseObject {
  /** Keyed by event type. A list is replaced, never changed, so that a dispatch in progress can finish with the old one. */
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

  /** Whether any handler is bound to that type. */
  isBound(type: string): boolean {
    return Boolean(this.eventHandlers.get(type)?.length);
  }

  /** Makes both use the same list: whatever is bound or fired on one of them reaches the other. */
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

/** Catches the handler's failure, so that the other handlers still get the event. */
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
