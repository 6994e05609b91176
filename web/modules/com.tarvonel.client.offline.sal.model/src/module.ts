/** The offline data layer. Each of its packages is a folder beside this file, with a face of the same name, and is exported here. */
import { ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

export * from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

export class Module extends ModuleActivator {}

KLOR.Package("com.tarvonel.client.offline.sal.model.impl").Class("Module", Module);
