/**
 * The explorer's records. Each request of a screen (`requests.ts`) has an operation in `operations/`. They share the code in:
 *
 * - `tree/`: which machines and places there are, and how they belong together;
 * - `search/`: statements that find records by the office's settings and the technician's text;
 * - `edits/`: how records are written, and what the next sync has to know about it;
 * - `configuration/`: the office's settings, and its rules for records;
 * - `org/`: requests to the org itself.
 *
 * `utils/` is for an office's own code.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./event-bus.ts";
import "./nativeservice.ts";
import "./operations.ts";
import "./utils/api.ts";
import "./utils/get-records.ts";
import "./utils/query.ts";
import "./edits/sync-data.ts";
import "./utils/util.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.impl").Class("Module", Module);
