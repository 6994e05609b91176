/*
 * Picks the registered parts of one type that suit a page, and passes the changes of a save on to
 * the open delivery engines. The definitions are read anew on each call, so a validator decides by
 * the page and data of that moment.
 */
import { AbstractExtension } from "#lib/api";
import { KLOR } from "#lib/utils";
import { type DataChange, DeliveryEngineImpl } from "./delivery-engine.ts";
import type { DPXPageMetaModel } from "./page-meta-model.ts";
import type { DPXPageModel } from "./page-model.ts";

/** A part that another module adds to record pages. */
export interface ExtensionDefinition {
  config: {
    "extension-type": string;
    "class-name": string;
    /** A static function of the class that decides which pages get the part. */
    validator?: string;
    options?: Record<string, unknown>;
  };
}

/**
 * Merged into the library's own interface, so that the type checker knows the shape of a
 * definition registered under this key.
 */
declare module "#lib/core" {
  interface Definitions {
    "com.tarvonel.client.dpxdelivery.extension": ExtensionDefinition["config"];
  }
}

type Validator = (page?: DPXPageMetaModel, data?: DPXPageModel) => boolean;

export function extensionsFor(type: string, page?: DPXPageMetaModel, data?: DPXPageModel): ExtensionDefinition[] {
  const definitions = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.dpxdelivery.extension") ?? [];
  return definitions.filter(({ config }) => config["extension-type"] === type && isMeant(config, page, data));
}

/**
 * Without a validator a part suits every page. A missing class, a missing function and a validator
 * that throws all end the same way: the error is logged and only this part is left out.
 */
function isMeant(config: ExtensionDefinition["config"], page?: DPXPageMetaModel, data?: DPXPageModel): boolean {
  const { validator, "class-name": className } = config;
  if (!validator) return true;
  const extension = KLOR.getClass(className, true) as unknown as Record<string, Validator> | undefined;
  try {
    if (!extension) throw new Error("there is no such class");
    if (!extension[validator]) throw new Error(`the class has no ${validator}`);
    // Only a strict true counts, so a promise or another truthy result leaves the part out.
    return extension[validator](page, data) === true;
  } catch (error) {
    const logger = KLOR.getLoggingService().getLogger("DPX-DEL-ENGINE-IMPL");
    logger.error(`Extension failed to validate: ${error}; ${className}`);
    return false;
  }
}

/** Tells every open page what a save has changed. */
export class EngineUpdaterExtension extends AbstractExtension {
  override async perform(_caller: unknown, change?: object): Promise<void> {
    // Loops over a copy, so that an engine which joins or leaves while the others are being told
    // doesn't disturb the loop.
    for (const engine of [...DeliveryEngineImpl.engines]) engine.appDataHasBeenUpdated(change as DataChange);
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("EngineUpdaterExtension", EngineUpdaterExtension);
