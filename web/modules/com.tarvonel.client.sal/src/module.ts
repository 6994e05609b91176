/*
 * Loads the implementation's classes and registers an activator that adds nothing to its base
 * class.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./impl.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.sal.impl").Class("Module", Module);
