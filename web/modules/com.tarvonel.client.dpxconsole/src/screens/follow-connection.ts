import type { Event, EventDispatcher } from "#lib/api";
import { findConnection } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import { syncManager } from "./sync-manager.ts";

/** Something on screen that listens until it is destroyed. */
export interface Listener {
  readonly isDestroyed: boolean;
  bind(source: EventDispatcher | undefined, name: string, handler: (event: Event<never>) => void): void;
}

/** Calls `tell` with the state of the connection, at once and after every change. */
export function followConnection(listener: Listener, tell: (isConnected: boolean) => void): void {
  let isTold = false;
  const tellOnce = (isConnected: boolean) => isTold || listener.isDestroyed || tell(isConnected);
  listener.bind(syncManager(), "CONNECTIVITY_CHANGED", ({ data }: Event<{ isConnected: boolean }>) => {
    isTold = true;
    tell(data!.isConnected);
  });
  findConnection().done(tellOnce);
}
