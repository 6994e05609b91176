import { Event, EventDispatcher } from "#lib/api";
import { callWithin } from "#lib/api/event";
import { KLOR } from "#lib/utils";

/** What happens in a run, from the sync manager or the synchronizer. (The steps' base has the same name, on another package.) */
export class SyncEvent<Data = unknown> extends Event<Data> {}

/** The events of one run, or of all. It goes on whatever its listeners do: who fails keeps an event from nobody. */
export class SyncEventDispatcher extends EventDispatcher {
  override triggerEvent(event: Event): void {
    for (const { handler, context } of this.eventHandlers.get(event.type ?? "") ?? []) {
      callWithin(context, handler, event);
    }
  }
}

const impl = KLOR.Package("com.tarvonel.client.sync.impl");
impl.Class("SyncEvent", SyncEvent);
impl.Class("SyncEventDispatcher", SyncEventDispatcher);
