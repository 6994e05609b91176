/**
 * The syncs of an explorer that is a page of its own. `syncs.ts` says what each of them does. In `providers/`, each file brings
 * one kind of data to the device; `upload/` sends what the technician has changed.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./schema.ts";
import "./service.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.asterwell.sync.impl").Class("Module", Module);
