/*
 * Passes a save on to the engines in DeliveryEngineImpl.engines; each decides by record type
 * whether to read again, and perform doesn't wait for that reading.
 */
import { AbstractExtension } from "#lib/api";
import { KLOR } from "#lib/utils";
import { DeliveryEngineImpl, type SavedChange } from "./delivery-engine.ts";

/** Tells every open calendar which records a page has saved. */
export class EngineUpdaterExtension extends AbstractExtension {
  override async perform(_caller: unknown, change?: object): Promise<void> {
    // Looping over a copy keeps the round fixed if the set changes meanwhile.
    for (const engine of [...DeliveryEngineImpl.engines]) engine.appDataHasBeenUpdated(change as SavedChange);
  }
}

KLOR.Package("com.tarvonel.client.dpxeventdelivery.engine").Class("EngineUpdaterExtension", EngineUpdaterExtension);
