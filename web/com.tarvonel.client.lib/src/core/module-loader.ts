/*
 * Fetches what a module consists of: first its manifest, later its scripts and templates, all
 * addressed from the folder that moduleFolder computes. Manifests and modules pass through a
 * shared wrapper that times them for the profiler. Failures are logged here and then thrown on, so
 * the caller decides whether the start ends. Once a module is loaded, its activator can fetch
 * further resources by a path within the module.
 */
import type { ModuleActivator } from "#lib/api/module-activator";
import type { Manifest, Module } from "#lib/core/module";
import { moduleFolder } from "#lib/core/module";
import { ResourceLoader, type ResourceOptions } from "#lib/services/resource-loader";
import { isCachingEnabled, KLOR, loadScripts, loadTemplates, type Outcome } from "#lib/utils";

const logger = () => KLOR.getLoggingService().getLogger("MODULE-LOADER");

/** Fetches data as JSON. Fails with a word for the reason, such as "timeout". */
export function fetchJson<T>(url: string, cache: boolean): Promise<T> {
  // Turns the callbacks of the request into a promise. The status becomes the error's message,
  // which loadManifest puts in its log entry.
  return new Promise((resolve, reject) => {
    KLOR.ajax<T>({ url, dataType: "json", cache })
      .done(resolve)
      .fail((_request: unknown, status: string, cause: unknown) => reject(new Error(status, { cause })));
  });
}

/** Fetches the manifest of a configured module. */
export async function loadManifest(id: string, codebase?: string): Promise<Manifest> {
  const address = `${moduleFolder(id, codebase)}manifest/module.json`;
  try {
    // The await matters: if the promise were returned directly, its rejection would bypass the
    // catch below and go unlogged.
    return await measured(id, "manifest", fetchJson<Manifest>(address, isCachingEnabled()));
  } catch (error) {
    logger().error(`Cannot load manifest for ${id}, XHR Status = ${(error as Error).message}`);
    throw error;
  }
}

/** Loads a module's units at the same time, then its templates. */
export async function loadModule(module: Module): Promise<void> {
  await measured(module.id, "module", load(module));
}

async function load(module: Module): Promise<void> {
  const folder = moduleFolder(module.id, module.codebase);
  try {
    if (module.scripts.length === 0) throw new Error(`The manifest of ${module.id} lists no scripts`);
    // Waits for the scripts before it requests any template, so a failed script means that no
    // templates are fetched. With the id "shop" and the codebase "modules", the prefix is
    // "modules/shop/src/".
    await loadScripts(module.scripts, { prefix: `${folder}src/`, areNative: module.isBuilt });
    module.setLoadedTemplates(await loadTemplates(module.templates, { prefix: `${folder}resources/templates/` }));
  } catch (error) {
    logger().error(error);
    // Puts the module's id before the reason, since many modules load at once, and keeps the first
    // error as the cause.
    throw new Error(`${module.id}: ${(error as Error).message}`, { cause: error });
  }
}

/** Fetches resources of an activator's module by their path in its folder "resources/". */
export class ModuleResourceLoader extends ResourceLoader {
  constructor(private readonly activator: ModuleActivator) {
    super();
  }

  override loadAsync(options: ResourceOptions): Outcome {
    // The new url has to follow the spread, or the caller's short path would overwrite the full
    // address.
    return super.loadAsync({ ...options, url: this.getResourceUrl(options.url) });
  }

  getResourceUrl(path: string): string {
    return this.activator.getResourceUrl(path);
  }
}

/**
 * Ends the measurement even when the work fails, so that no profiler entry stays open. The name
 * and type must be the same in both calls.
 */
async function measured<T>(name: string, type: string, work: PromiseLike<T>): Promise<T> {
  const profiler = KLOR.getProfilingService();
  profiler.begin(name, type, "load");
  try {
    return await work;
  } finally {
    profiler.end(name, type, "load");
  }
}

KLOR.Package("com.tarvonel.client.lib.core").Class("ModuleResourceLoader", ModuleResourceLoader);
