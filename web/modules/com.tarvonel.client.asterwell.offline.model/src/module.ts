/** The explorer's records: how it reads and writes them, and the operations behind its requests. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./event-bus.ts";
import "./nativeservice.ts";
import "./operations.ts";
import "./sql-request.ts";
import "./utils/api.ts";
import "./utils/get-records.ts";
import "./utils/query.ts";
import "./utils/sync-data.ts";
import "./utils/util.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.impl").Class("Module", Module);
