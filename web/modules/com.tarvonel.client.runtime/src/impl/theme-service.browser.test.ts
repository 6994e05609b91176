/*
 * Loads one theme from four entries and checks the merged properties, the style on the page and
 * the list of themes. The loading is real: the browser applies a style sheet from a data URL.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { type Manifest, Module } from "#lib/core";
import { KLOR } from "#lib/utils";
import manifest from "../../manifest/module.json" with { type: "json" };
import "../module.ts";
import { ThemeService } from "./theme-service.ts";

const sheet = (color: string) => `data:text/css,:root{--test-color:${color}}`;

it("a theme is what all modules say of it, for this platform, the later one last", async () => {
  const platform = navigator.platform;
  // For DAY, the first and third entries count: accent goes from blue to red, and size stays 1.
  // The fourth would make it green, but is for another platform.
  const entries = [
    { type: "DAY", properties: { accent: "blue", size: 1 }, path: "one.css" },
    { type: "NIGHT", properties: { accent: "black" } },
    { type: "DAY", properties: { accent: "red" }, path: "missing.css", "valid-platforms": platform },
    { type: "DAY", properties: { accent: "green" }, "valid-platforms": "Elsewhere" },
  ];
  const defines = entries.map((entry, index) => ({
    type: "com.tarvonel.client.runtime.uitheme",
    id: `theme${index}`,
    config: { "theme-defs": [entry] },
  }));
  const module = new Module(KLOR.getClient(), { ...manifest, defines } as unknown as Manifest);
  module.resolveDefinitions();
  // The second sheet leads nowhere. The handler must be called all the same, or the promise below
  // would never resolve.
  module.getResourceUrl = (path) => (path === "one.css" ? sheet("blue") : `/nowhere/${path}`);

  const themes = new ThemeService();
  await new Promise<void>((loaded) => themes.loadTheme("DAY", loaded));
  expect(themes.getThemeProperties()).toEqual({ accent: "red", size: 1 });
  expect(getComputedStyle(document.documentElement).getPropertyValue("--test-color")).toBe("blue");
  // NIGHT is listed with its properties although it was never loaded.
  expect(themes.getAvailableThemes()["NIGHT"]).toEqual({ properties: { accent: "black" } });
  expect([themes.getCurrentTheme(), themes.getThemeProperty("nothing")]).toEqual(["DAY", null]);
});
