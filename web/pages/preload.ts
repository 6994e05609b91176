import type { Configuration } from "#lib/core";

/** Has the application's code fetched and compiled while the page still waits for something else. */
export async function preloadApplication(configurationFile: string): Promise<void> {
  if (__KLOR_LOAD_VERSION__ !== "debug") return; // the compact forms lie in other files
  const response = await fetch(configurationFile);
  const { files = [] } = (await response.json()) as Configuration;
  for (const href of files)
    document.head.append(Object.assign(document.createElement("link"), { rel: "modulepreload", href }));
}
