/*
 * Registers an activator with no behaviour of its own and loads two rule validators.
 */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";
import "./impl/business-rule-validator.ts";
import "./impl/field-update-rule-validator.ts";

class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.dpxbizrules.impl").Class("Module", Module);
