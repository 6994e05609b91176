/*
 * Loads the module's code and registers an activator that adds nothing.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./api.ts";
import "./impl.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.mvc.impl").Class("Module", Module);
