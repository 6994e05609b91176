import type { Configuration } from "#lib/core";

/**
 * Has the browser fetch and compile the application's code while the page still waits for something else. Returns the
 * configuration, if there is one.
 */
export async function preloadApplication(configurationFile: string): Promise<Configuration | undefined> {
  const response = await fetch(configurationFile);
  if (!response.ok) return undefined;
  const configuration = (await response.json()) as Configuration;
  if (__KLOR_LOAD_VERSION__ !== "debug") return configuration; // the list only names the files of the readable form
  for (const href of configuration.files ?? [])
    document.head.append(Object.assign(document.createElement("link"), { rel: "modulepreload", href }));
  return configuration;
}
