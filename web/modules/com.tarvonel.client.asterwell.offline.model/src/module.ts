/**
 * The explorer's records. Each request of a screen (`requests.ts`) has an operation in `operations/`. These share what
 * stands in
 *
 * - `tree/`: which machines and places there are, and what hangs on what;
 * - `search/`: statements that find records by what the office has set up and the technician types;
 * - `edits/`: how records are written, and what the next sync has to know of that;
 * - `configuration/`: what the office has set up, and its rules for a record;
 * - `org/`: questions to the org itself.
 *
 * `utils/` is for an office's own code.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./event-bus.ts";
import "./nativeservice.ts";
import "./operations.ts";
import "./sql-request.ts";
import "./utils/api.ts";
import "./utils/get-records.ts";
import "./utils/query.ts";
import "./edits/sync-data.ts";
import "./utils/util.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.impl").Class("Module", Module);
