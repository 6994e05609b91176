/*
 * Loads the parts of the sync module by importing them for their side effects, such as registering
 * step classes with KLOR, then registers an activator that adds nothing to its base.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./attachments.ts";
import "./commands.ts";
import "./configuration.ts";
import "./download.ts";
import "./extensions.ts";
import "./installed-base.ts";
import "./prices.ts";
import "./purge.ts";
import "./server-questions.ts";
import "./sqlschema.ts";
import "./steps.ts";
import "./sync-manager.ts";
import "./sync-step.ts";
import "./synchronizer.ts";
import "./upload.ts";
import "./utils/utils.ts";
import "./wearable/integration-service.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.sync.impl").Class("Module", Module);
