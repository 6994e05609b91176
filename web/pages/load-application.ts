import type { Configuration, LoadVersion, RunOptions } from "#lib/core";
import { declareOfflineLogTarget } from "./offline-log-target.ts";

export interface LoadOptions {
  /** Added to the application parameters. */
  appParams?: Record<string, unknown>;
  handler?: () => void;
  context?: unknown;
  configType?: "remote" | "local";
  /** The name of a configuration file beside the page, or a configuration. */
  configData?: string | Configuration;
  loadVersion?: LoadVersion;
}

declare global {
  /** The form of the code that the page loads, and the address of the framework. */
  var __KLOR_LOAD_VERSION__: LoadVersion | undefined;
  var __KLOR_CLIENT_LIB_PATH__: string | undefined;
  var __KLOR_LOAD_APPLICATION__: (options: LoadOptions) => void;
}

/** Starts the framework with a page's configuration. */
export function loadApplication(options: LoadOptions): void {
  const { appParams = {}, handler, context, configType = "remote", configData = "config.json", loadVersion } = options;
  declareOfflineLogTarget();
  const client = KLOR.getClient();
  for (const [name, value] of Object.entries(appParams)) client.addApplicationParameter(name, value);
  if (handler) client.addApplicationParameter("onappload-handler", { handler, context });
  client.run({ configType, data: configData, loadVersion } as RunOptions);
}

globalThis.__KLOR_LOAD_APPLICATION__ = loadApplication;
