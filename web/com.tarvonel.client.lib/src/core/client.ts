import { EventDispatcher, News } from "#lib/api/event";
import { ExtensionRunner } from "#lib/api/extension";
import { MiniSplash } from "#lib/core/mini-splash";
import { type Manifest, Module } from "#lib/core/module";
import { fetchJson, loadManifest, loadModule } from "#lib/core/module-loader";
import { LoadProgressMonitor } from "#lib/core/progress";
import type {
  ConfigOf,
  DeclaredInterface,
  HandlerOptions,
  InterfaceDefinition,
  Service,
  ServiceOf,
} from "#lib/core/registries";
import { showStartFailure } from "#lib/core/start-failure";
import type { LoggingPreferences } from "#lib/services/logging";
import { KLOR } from "#lib/utils";

export type LoadVersion = "debug" | "min" | "micro";

/** The application's configuration: its modules and its parameters. */
export interface Configuration {
  title?: string;
  modules: ConfiguredModule[];
  "app-config": Record<string, unknown>;
  /** All files that the modules need, in their readable form. The build lists them. */
  files?: string[];
}

export interface ConfiguredModule {
  id: string;
  /** The module's folder, relative to the page. */
  codebase?: string;
  version?: string;
  /** The module's manifest, which the build includes so that the page needn't fetch it. */
  manifest?: Manifest;
}

/** Either the configuration itself ("local") or its address ("remote"). */
export type RunOptions = { loadVersion?: LoadVersion | null } & (
  | { configType: "local"; data: Configuration }
  | { configType: "remote"; data: string }
);

/** "READY" when the framework runs, "APPLICATION_CREATED" when the application does. */
export class ClientEvent extends News<undefined> {}

declare module "#lib/utils/klor" {
  interface Klor {
    getClient(): Client;
    /** The prefix of the managed package's objects and fields in the org. */
    OrgNamespace: string;
  }
}

/** How many milliseconds each part of the start may take, so that a page never seems to load for ever. */
const PATIENCE = 60_000;
const PASSES = ["beforeInitialize", "initialize", "afterInitialize"] as const;

/**
 * The one object that starts the framework and then serves the page until it closes: it is the registry of modules,
 * declarations, definitions and services, it keeps the application parameters, and it is the page-wide event bus.
 */
export class Client extends EventDispatcher {
  private static __instance?: Client;

  readonly #modules = new Map<string, Module>();
  readonly #declarations = new Map<string, DeclaredInterface>();
  readonly #definitions = new Map<string, InterfaceDefinition[]>();
  readonly #services = new Map<string, Service>();
  readonly #parameters = new Map<string, unknown>();
  readonly iterateOverDefinitionsForDeclaration = this.forEachDefinition;
  readonly #progress = new LoadProgressMonitor();
  readonly #logger = KLOR.getLoggingService().getLogger();
  #loadVersion: LoadVersion = "debug";
  #title?: string;

  constructor() {
    super();
    if (Client.__instance) return Client.__instance;
    Client.__instance = this;
  }

  static getInstance(): Client {
    return Client.__instance ?? new Client();
  }

  /** Starts the framework. In the end it fires the event "READY", or shows on the page what is wrong. */
  run(options: RunOptions): void {
    if (options.configType !== "remote" && options.configType !== "local") throw new Error("Unknown config type!");
    if (options.loadVersion) this.#loadVersion = options.loadVersion;
    this.#start(options).catch((error) => {
      console.error(error);
      showStartFailure(error);
    });
  }

  async #start(options: RunOptions): Promise<void> {
    const configuration = options.configType === "local" ? options.data : await this.#fetchConfiguration(options.data);
    this.#apply(configuration);
    await this.#loadManifests(configuration);
    this.#resolve("definitions", (module) => module.resolveDefinitions());
    this.#resolve("services", (module) => module.resolveServices());
    await this.#loadModules();
    this.#initializeModules();
    await this.#runExtensions();
    this.triggerEvent(new ClientEvent("READY", this));
  }

  async #fetchConfiguration(address: string): Promise<Configuration> {
    const profiler = KLOR.getProfilingService();
    profiler.begin(address, "config", "load");
    try {
      return await inTime(address, fetchJson<Configuration>(address, false));
    } catch (error) {
      throw this.#logged(`The configuration ${address} cannot be read`, error);
    } finally {
      profiler.end(address, "config", "load");
    }
  }

  /** Logs why the start has failed, and returns the error to throw. */
  #logged(message: string, cause?: unknown): Error {
    const error = new Error(message, { cause });
    this.#logger.error(error);
    return error;
  }

  #apply(configuration: Configuration): void {
    const { title, modules, "app-config": parameters } = configuration;
    if (!modules?.length || !parameters) throw new Error('The configuration lacks "modules" or "app-config"');

    for (const [name, value] of Object.entries(parameters)) this.addApplicationParameter(name, value);
    KLOR.OrgNamespace = String(this.getApplicationParameter("org-name-space") || "ZAVAZ");
    const preferences = this.getApplicationParameter("klor-logging-preferences");
    if (preferences) KLOR.getLoggingService().setTargetSettings(preferences as LoggingPreferences);
    this.#title = title;
    new MiniSplash(this.#progress, configuration);
    this.#progress.start({ totalSteps: modules.length + 1, params: { stepTitle: "Starting module load" } });
  }

  /** Registers the modules in the order in which their manifests arrive. Every later step keeps that order. */
  async #loadManifests({ modules }: Configuration): Promise<void> {
    const configured = new Map(modules.map((module) => [module.id, module]));
    await Promise.all(
      [...configured.values()].map(async (module) => {
        this.#register(await this.#manifestOf(module), module);
      }),
    );
    this.#progress.finishStep({ stepTitle: "All module manifests loaded" });
    this.#logger.info("all module manifest are loaded!");
  }

  async #manifestOf({ id, codebase, manifest }: ConfiguredModule): Promise<Manifest> {
    try {
      return manifest ?? (await inTime(id, loadManifest(id, codebase)));
    } catch (error) {
      throw this.#logged(`loadModuleManifestError: ${id} failed to load`, error);
    }
  }

  #register(manifest: Manifest, configured: ConfiguredModule): void {
    const module = new Module(this, manifest, configured);
    module.isBuilt = configured.manifest !== undefined;
    this.#logger.info(`Loaded Module ${module.id}`);
    this.#modules.set(module.id, module);
  }

  #resolve(what: "definitions" | "services", register: (module: Module) => boolean): void {
    if ([...this.#modules.values()].every(register)) return;
    throw this.#logged(`There was an error during ${what} resolution! Client cannot proceed.`);
  }

  async #loadModules(): Promise<void> {
    await Promise.all(
      [...this.#modules.values()].map(async (module) => {
        await inTime(module.id, loadModule(module));
        this.#progress.finishStep({ stepTitle: `Module loaded: ${module.id}` });
        this.#logger.info(`${module.id} successfully loaded`);
        this.#activate(module);
      }),
    );
    this.#logger.info("all modules now loaded are loaded!");
  }

  #activate(module: Module): void {
    try {
      module.createActivator();
    } catch (error) {
      throw this.#logged(`${module.id} cannot make its activator ${module.activatorClass}`, error);
    }
  }

  #initializeModules(): void {
    for (const pass of PASSES) {
      for (const module of this.#modules.values()) {
        try {
          module[pass]();
        } catch (error) {
          throw this.#logged(`Error during ${pass}() of =>${module.id}`, error);
        }
      }
    }
  }

  async #runExtensions(): Promise<void> {
    const name = "com.tarvonel.client.onFrameworkLoad";
    try {
      await inTime(name, ExtensionRunner.run(this, name));
    } catch (error) {
      throw this.#logged(`${name} has failed`, error);
    }
  }

  getApplicationParameter<T = unknown>(name: string): T | undefined {
    return this.#parameters.get(name) as T | undefined;
  }

  addApplicationParameter(name: string, value: unknown): void {
    this.#parameters.set(name, value);
  }

  getApplicationTitle(): string | undefined {
    return this.#title;
  }

  /** Correct only after the console has asked the device. */
  isLaptop(): boolean {
    return String(this.getApplicationParameter("client-type")).toLowerCase() === "laptop";
  }

  isBarCodeEnabled(): boolean {
    const device = this.getApplicationParameter("device-info") as { "barcode-enabled"?: boolean } | undefined;
    return device?.["barcode-enabled"] === true;
  }

  getLoadVersion(): LoadVersion {
    return this.#loadVersion;
  }

  /** Always undefined, since no platform has parameters of its own. */
  getPlatformParameter(_name: string): undefined {
    return undefined;
  }

  getDeclarationRegistry(): this {
    return this;
  }

  getServiceRegistry(): this {
    return this;
  }

  getProgressMonitor(): LoadProgressMonitor {
    return this.#progress;
  }

  getModuleForId(id: string): Module | undefined {
    return this.#modules.get(id);
  }

  /** Returns false if another module has declared the same interface; the first declaration stays. */
  registerDeclaration(declaration: DeclaredInterface): boolean {
    const { id, module } = declaration;
    const first = this.#declarations.get(id);
    if (first) {
      this.#logger.error(
        `Module ${module.id} is trying to declare the interface <${id}> which is already declared by ${first.module.id}. Please rectify!`,
      );
      return false;
    }
    this.#declarations.set(id, declaration);
    this.#definitions.set(id, []);
    return true;
  }

  registerDefinition(definition: InterfaceDefinition): boolean {
    const { type, module } = definition;
    const definitions = this.#definitions.get(type);
    if (!definitions) {
      this.#logger.error(
        `Module ${module.id} is trying to define an interface  <${type}> which is not declared. Please rectify!`,
      );
      return false;
    }
    definitions.push(definition);
    return true;
  }

  registerService(service: Service): boolean {
    const { id, module } = service;
    const first = this.#services.get(id);
    if (first) {
      this.#logger.error(
        `Module ${module.id} is trying to register the service <${id}> which is already declared by ${first.module.id}. Please rectify!`,
      );
      return false;
    }
    this.#services.set(id, service);
    return true;
  }

  getDeclaration(id: string): DeclaredInterface | null {
    const declaration = this.#declarations.get(id) ?? null;
    if (!declaration) this.#logger.warning(`Cannot find declaration <${id}>!`);
    return declaration;
  }

  /** All definitions that modules have added to a declaration; none if no module declares it. */
  getDefinitionsFor<Id extends string>(
    declaration: Id | DeclaredInterface,
  ): InterfaceDefinition<ConfigOf<Id>>[] | undefined {
    const id = typeof declaration === "string" ? declaration : declaration.id;
    return this.#definitions.get(id) as InterfaceDefinition<ConfigOf<Id>>[] | undefined;
  }

  /** Calls back with each definition in turn, until the callback returns false. */
  forEachDefinition<Id extends string>(
    id: Id,
    callback: (definition: InterfaceDefinition<ConfigOf<Id>>, index: number) => unknown,
  ): void {
    if (this.getDeclaration(id)) this.getDefinitionsFor(id)?.every((each, index) => callback(each, index) !== false);
  }

  getService<Id extends string>(id: Id): Service<ServiceOf<Id>> | null {
    const service = this.#services.get(id) ?? null;
    if (!service) this.#logger.error(`Cannot find service -> ${id}`);
    return service as Service<ServiceOf<Id>> | null;
  }

  /** The one object that offers the service, created when it is first asked for. */
  getServiceInstance<Id extends string>(id: Id): ServiceOf<Id> | undefined {
    return this.getService(id)?.getInstance();
  }

  getServiceInstanceAsync<Id extends string>(id: Id, { handler, context }: HandlerOptions<ServiceOf<Id> | null>): void {
    handler.call(context, this.getServiceInstance(id) ?? null);
  }
}

async function inTime<T>(name: string, work: PromiseLike<T>): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`${name} does not answer`)), PATIENCE);
  });
  try {
    return await Promise.race([work, limit]);
  } finally {
    clearTimeout(timer);
  }
}

KLOR.getClient = Client.getInstance;

const core = KLOR.Package("com.tarvonel.client.lib.core");
core.Class("ClientEvent", ClientEvent);
core.Class("Client", Client);
