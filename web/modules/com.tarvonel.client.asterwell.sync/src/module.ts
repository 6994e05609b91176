/** The sync of an explorer that is a page of its own. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./schema.ts";
import "./service.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.asterwell.sync.impl").Class("Module", Module);
