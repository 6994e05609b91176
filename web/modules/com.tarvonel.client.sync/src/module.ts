import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./api/sync-event-collection.ts";
import "./attachments.ts";
import "./commands.ts";
import "./configuration.ts";
import "./download.ts";
import "./extensions.ts";
import "./impl.ts";
import "./sqlschema.ts";
import "./steps.ts";
import "./integration/integration-service.ts";
import "./ondemand/download-on-demand.ts";
import "./prices.ts";
import "./purge.ts";
import "./sync-step.ts";
import "./syncgrv.ts";
import "./syncservice.ts";
import "./syncserviceplugin.ts";
import "./syncutils/utils.ts";
import "./upload.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.sync.impl").Class("Module", Module);
