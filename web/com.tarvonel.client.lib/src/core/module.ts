/*
 * Turns a manifest into a live module and carries it through start-up. The constructor copies the
 * manifest, wraps its entries in objects that point back to the module, and registers the
 * declarations with the client at once. Definitions and services are registered by separate calls,
 * because a definition may belong to an interface of a module whose manifest arrives later. Once
 * the scripts have run, the activator can be created, and the three passes are handed on to it.
 * Scripts, templates and resources are all found through the same folder rule.
 */
import type { ModuleActivator } from "#lib/api/module-activator";
import { BaseObject } from "#lib/api/object";
import type { Client } from "#lib/core/client";
import { DeclaredInterface, InterfaceDefinition, Service } from "#lib/core/registries";
import { KLOR, type ScriptReference, type Template } from "#lib/utils";

/** The content of a module's file manifest/module.json. */
export interface Manifest {
  id: string;
  version: string;
  name: string;
  description: string;
  /** The full name of the activator's class. */
  "module-activator": string;
  "load-at-startup"?: boolean;
  scripts: ScriptReference[];
  templates?: string[];
  tests?: string[];
  depends: { id: string; version: string }[];
  declares: { id: string; description?: string }[];
  defines: { type: string; id: string; config: Record<string, unknown> }[];
  services: { id: string; "class-name": string }[];
}

/**
 * The lists that a manifest must contain, even if they are empty. Templates and tests may be
 * missing and then count as empty.
 */
const REQUIRED_LISTS = ["scripts", "depends", "declares", "defines", "services"] as const;

/** A module that another one needs. */
export class Dependency extends BaseObject {
  constructor(
    readonly module: Module,
    readonly id: string,
    readonly version: string,
  ) {
    super();
  }
}

/** A part of the application: a folder with its manifest, code and resources. */
export class Module extends BaseObject {
  readonly id: string;
  readonly version: string;
  readonly name: string;
  readonly description: string;
  readonly activatorClass: string;
  readonly loadAtStartup: boolean;
  readonly scripts: ScriptReference[];
  readonly templates: string[];
  readonly tests: string[];
  readonly dependencies: Dependency[];
  readonly declarations: DeclaredInterface[];
  readonly definitions: InterfaceDefinition[];
  readonly services: Service[];
  readonly codebase?: string;
  loadedTemplates: Template[] = [];
  /** Whether the module was made by the build. Then its scripts are native modules; other modules may have plain scripts. */
  isBuilt = false;
  /**
   * Undefined until createActivator has run.
   */
  #activator?: ModuleActivator;

  constructor(
    readonly client: Client,
    manifest: Manifest,
    { codebase }: { codebase?: string } = {},
  ) {
    super();
    this.codebase = codebase;
    // Checks before anything is registered, so a manifest without one of the lists leaves no
    // declarations behind in the client.
    for (const list of REQUIRED_LISTS) {
      if (!Array.isArray(manifest[list])) throw new Error(`The manifest of ${manifest.id} lacks "${list}"`);
    }
    this.id = manifest.id;
    this.version = manifest.version;
    this.name = manifest.name;
    this.description = manifest.description;
    this.activatorClass = manifest["module-activator"];
    this.loadAtStartup = manifest["load-at-startup"] ?? false;
    this.scripts = manifest.scripts;
    this.templates = manifest.templates ?? [];
    this.tests = manifest.tests ?? [];
    this.dependencies = manifest.depends.map(({ id, version }) => new Dependency(this, id, version));
    this.declarations = manifest.declares.map(({ id, description }) => new DeclaredInterface(this, id, description));
    this.definitions = manifest.defines.map(({ type, id, config }) => new InterfaceDefinition(this, type, id, config));
    this.services = manifest.services.map((service) => new Service(this, service.id, service["class-name"]));

    // Comes last because the client reads the module's id when it reports a duplicate. A refused
    // declaration is logged by the client and does not stop the construction.
    for (const declaration of this.declarations) client.registerDeclaration(declaration);
  }

  /** Registers what the module adds to other modules' interfaces. Stops and returns false if one of them is refused. */
  resolveDefinitions(): boolean {
    // Call it only when all modules have been constructed, since the client refuses a definition
    // whose interface is not declared yet. Definitions registered before a refused one stay
    // registered.
    return this.definitions.every((definition) => this.client.registerDefinition(definition));
  }

  resolveServices(): boolean {
    return this.services.every((service) => this.client.registerService(service));
  }

  setLoadedTemplates(templates: Template[]): void {
    this.loadedTemplates = templates;
  }

  getTemplate(name: string): string | null {
    // The first template of that name wins. The result is null for an unknown name and also before
    // the templates have been set, while an empty template comes back as an empty string.
    return this.loadedTemplates.find((template) => template.name === name)?.data ?? null;
  }

  createActivator(): void {
    // Finds the class by its full name, so the module's scripts must have run. The activator
    // learns its module only after it has been constructed; its constructor cannot use getModule
    // or getResourceUrl yet.
    this.#activator = KLOR.create<ModuleActivator>(this.activatorClass);
    this.#activator.setModule(this);
  }

  /**
   * Without an activator this pass and the next two do nothing, so a call that comes too early is
   * skipped silently.
   */
  beforeInitialize(): void {
    this.#activator?.beforeInitialize();
  }

  initialize(): void {
    this.#activator?.initialize();
  }

  afterInitialize(): void {
    this.#activator?.afterInitialize();
  }

  getResourceUrl(path: string): string {
    return `${moduleFolder(this.id, this.codebase)}resources/${path}`;
  }
}

/** The folder of a module, relative to the page. */
export function moduleFolder(id: string, codebase?: string): string {
  // The id "shop" alone gives "shop/"; with the codebase "modules" or "modules/" it gives
  // "modules/shop/". The result ends with a slash, which callers rely on when they append a path.
  if (codebase === undefined) return `${id}/`;
  return `${codebase}${codebase.endsWith("/") ? "" : "/"}${id}/`;
}

const core = KLOR.Package("com.tarvonel.client.lib.core");
core.Class("Dependency", Dependency);
core.Class("Module", Module);
