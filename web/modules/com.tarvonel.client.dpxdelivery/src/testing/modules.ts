import { type Manifest, Module } from "#lib/core";
import { KLOR } from "#lib/utils";
import "#modules/com.tarvonel.client.runtime/src/module";
import "#modules/com.tarvonel.client.dpxconsole/src/module";
import "#modules/com.tarvonel.client.mvc/src/module";
import "#modules/com.tarvonel.client.offline.sal.model/src/module";
import dpxconsole from "../../../com.tarvonel.client.dpxconsole/manifest/module.json" with { type: "json" };
import mvc from "../../../com.tarvonel.client.mvc/manifest/module.json" with { type: "json" };
import offline from "../../../com.tarvonel.client.offline.sal.model/manifest/module.json" with { type: "json" };
import runtime from "../../../com.tarvonel.client.runtime/manifest/module.json" with { type: "json" };
import sync from "../../../com.tarvonel.client.sync/manifest/module.json" with { type: "json" };
import dpxdelivery from "../../manifest/module.json" with { type: "json" };
import "../module.ts";

/** Only the part of the sync module that runs when a page loads, since each test device has its own sync service. */
const START_OF_SYNC = {
  ...sync,
  defines: sync.defines.filter(({ config }) => config.event === "com.tarvonel.client.onFrameworkLoad"),
} as Manifest;

let isLoaded = false;

/** Loads the modules as a page's configuration does, so that commands, operations and services find each other. */
export function loadModules(): void {
  if (isLoaded) return;
  isLoaded = true;
  const manifests = [runtime, mvc, offline, dpxconsole, dpxdelivery] as Manifest[];
  const modules = manifests.map((manifest) => new Module(KLOR.getClient(), manifest));
  for (const module of [...modules, new Module(KLOR.getClient(), START_OF_SYNC)]) module.resolveDefinitions();
  for (const module of modules) module.resolveServices();
  for (const module of modules) module.createActivator();
  for (const module of modules) module.afterInitialize();
}
