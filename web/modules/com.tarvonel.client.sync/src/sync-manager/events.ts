import { EventDispatcher, News } from "#lib/api";
import { KLOR } from "#lib/utils";

/** An event of a run, from the sync manager or the synchronizer. */
export class SyncEvent<Data = unknown> extends News<Data> {}

/** Passes on the events of one run. */
export class SyncEventDispatcher extends EventDispatcher {}

const impl = KLOR.Package("com.tarvonel.client.sync.impl");
impl.Class("SyncEvent", SyncEvent);
impl.Class("SyncEventDispatcher", SyncEventDispatcher);
