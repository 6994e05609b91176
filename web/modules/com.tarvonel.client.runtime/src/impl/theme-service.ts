import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

export type ThemeProperties = Record<string, unknown>;

interface ThemeEntry {
  /** The name of the theme. */
  type: string;
  /** A style sheet among the resources of the module. */
  path?: string;
  properties?: ThemeProperties;
  /** The only platform to which the entry applies. */
  "valid-platforms"?: string;
}

declare module "#lib/core" {
  interface Definitions {
    "com.tarvonel.client.runtime.uitheme": { "theme-defs": ThemeEntry[] };
  }
  interface Services {
    "com.tarvonel.client.themeservice": ThemeService;
  }
}

/** Adds a theme's style sheets to the page. Every module may contribute some. */
export class ThemeService extends BaseObject {
  readonly #logger = KLOR.getLoggingService().getLogger("THEME-SERVICE");
  readonly #properties: ThemeProperties = {};
  #current?: string;

  /** With `loadLater`, the theme becomes the current one but isn't loaded yet. */
  loadTheme(type: string, handler: () => void, context?: unknown, loadLater = false): void {
    this.#current = type;
    if (loadLater) {
      this.#logger.info(`Will load the theme later => ${type}`);
      handler.call(context);
      return;
    }
    this.#logger.info(`Loading theme => ${type}`);
    const sheets: string[] = [];
    this.#forEachEntry((entry, resourceUrl) => {
      const platform = entry["valid-platforms"];
      if (entry.type !== type || (platform && !KLOR.isPlatform(platform))) return;
      Object.assign(this.#properties, entry.properties);
      if (entry.path) sheets.push(resourceUrl(entry.path));
    });
    if (sheets.length > 0) KLOR.requireStyleSheet(sheets, handler, context);
    else handler.call(context);
  }

  getCurrentTheme(): string | undefined {
    return this.#current;
  }

  getThemeProperties(): ThemeProperties {
    return this.#properties;
  }

  getThemeProperty<T = unknown>(name: string): T | null {
    return (this.#properties[name] as T | undefined) ?? null;
  }

  /** The themes of all modules, each with all its properties. */
  getAvailableThemes(): Record<string, { properties: ThemeProperties }> {
    const themes: Record<string, { properties: ThemeProperties }> = {};
    this.#forEachEntry(({ type, properties }) => {
      themes[type] ??= { properties: {} };
      Object.assign(themes[type].properties, properties);
    });
    return themes;
  }

  #forEachEntry(callback: (entry: ThemeEntry, resourceUrl: (path: string) => string) => void): void {
    for (const definition of KLOR.getClient().getDefinitionsFor("com.tarvonel.client.runtime.uitheme") ?? []) {
      for (const entry of definition.config["theme-defs"]) callback(entry, (path) => definition.getResourceUrl(path));
    }
  }
}

KLOR.Package("com.tarvonel.client.runtime.impl").Class("ThemeService", ThemeService);
