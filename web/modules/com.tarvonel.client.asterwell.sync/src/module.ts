/**
 * The syncs of a stand-alone explorer. `syncs.ts` describes what each of them does. Each file in `providers/` downloads one
 * kind of data; `upload/` sends the technician's changes.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import { SyncData } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/sync-data";
import { host } from "#modules/com.tarvonel.client.asterwell.offline.model/src/host";
import { addNewColumns } from "./own-tables.ts";
import "./schema.ts";
import "./service.ts";

class Module extends ModuleActivator {
  override afterInitialize(): void {
    if (!host()) void SyncData.inTurn(addNewColumns); // inside the application, the explorer uses its tables
  }
}

KLOR.Package("com.tarvonel.client.asterwell.sync.impl").Class("Module", Module);
