import { KLOR } from "#lib/utils";
import { translate } from "#toolkit/core/texts";
import { type AbstractConsoleApp, appIdOf, type Caption, type ConsoleAppConfig } from "../api.ts";

/** The data from which the shell makes a launch button. */
export interface LaunchableApp {
  weight: number;
  context: object;
  key: string;
  iconClass: string;
  tooltip: string;
  buttonText: string;
  showConflictBadge: boolean;
  conflictBadgeCls: string;
}

/** Milliseconds within which a second launch of the same app counts as a double tap. */
const DOUBLE_TAP = 1000;

/** The console apps that modules declare, and those that are running. */
export class ConsoleApps {
  readonly #configs = new Map<string, ConsoleAppConfig>();
  readonly #byAppId = new Map<string, AbstractConsoleApp>();
  readonly #byWindowId = new Map<number, AbstractConsoleApp>();
  /** The time of each app's last launch. */
  readonly #launches = new Map<string, number>();

  /** Reads the declarations, again after the texts have changed, and returns the apps that get a button, in order. */
  discover(context: object): LaunchableApp[] | undefined {
    const configs = (KLOR.getClient().getDefinitionsFor("com.tarvonel.client.dpxconsole.consoleapp") ?? []).map(
      ({ config }) => config,
    );
    if (configs.length === 0) return undefined;
    for (const config of configs) this.#configs.set(appIdOf(config), config);
    return configs
      .filter((config) => config.discover)
      .map((config) => launchable(config, context))
      .sort((a, b) => a.weight - b.weight);
  }

  configOf(appId: string): ConsoleAppConfig | undefined {
    return this.#configs.get(appId);
  }

  add(app: AbstractConsoleApp): void {
    this.#byAppId.set(app.getAppTypeId(), app);
    this.#byWindowId.set(app.getWindowId(), app);
  }

  remove(app: AbstractConsoleApp): void {
    this.#byWindowId.delete(app.getWindowId());
    if (this.#byAppId.get(app.getAppTypeId()) === app) this.#byAppId.delete(app.getAppTypeId());
  }

  findByAppId(appId: string): AbstractConsoleApp | undefined {
    return this.#byAppId.get(appId);
  }

  findByWindowId(windowId: number): AbstractConsoleApp | undefined {
    return this.#byWindowId.get(Number(windowId));
  }

  /** The running apps, in the order of their creation. */
  get running(): AbstractConsoleApp[] {
    return [...this.#byWindowId.values()];
  }

  isLaunching(appId: string): boolean {
    return performance.now() - (this.#launches.get(appId) ?? -DOUBLE_TAP) < DOUBLE_TAP;
  }

  launched(appId: string): void {
    this.#launches.set(appId, performance.now());
  }
}

function launchable(config: ConsoleAppConfig, context: object): LaunchableApp {
  const showConflictBadge = config["show-conflicts"] === true;
  return {
    weight: Number(config.positionWeight) || 0,
    context,
    key: appIdOf(config),
    iconClass: config.icon?.["large-css-class"] ?? "",
    tooltip: captionText(config.tooltip),
    buttonText: captionText(config["button-text"]),
    showConflictBadge,
    conflictBadgeCls: (showConflictBadge && config["conflict-badge-class"]) || "",
  };
}

export function captionText(caption?: Caption): string {
  if (!caption) return "";
  const [tag, text] = typeof caption === "string" ? [caption, caption] : caption;
  return translate(tag, text);
}
