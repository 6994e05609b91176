// Icons in style sheets: `url("icon:wrench")` stands for the Lucide picture of that name, with lines a little stronger than the
// original's. Style sheets use it as a mask, so that an icon has the colour of the text beside it.
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

const STROKE = 2.25;

const icons = {
  postcssPlugin: "icons",
  /** @param {{ value: string }} declaration */
  Declaration(declaration) {
    if (declaration.value.includes("icon:")) declaration.value = declaration.value.replace(/icon:([a-z0-9-]+)/g, draw);
  },
};

/** What Vite needs to know to read our style sheets. */
export const css = { postcss: { plugins: [icons] } };

/** @param {string} _ @param {string} name */
function draw(_, name) {
  const file = fileURLToPath(import.meta.resolve(`lucide-static/icons/${name}.svg`));
  const picture = readFileSync(file, "utf8")
    .replace(/<!--.*?-->|class="[^"]*"/gs, "")
    .replace(/stroke-width="[^"]*"/, `stroke-width="${STROKE}"`)
    .replace(/\s+/g, " ")
    .trim();
  return `data:image/svg+xml,${picture.replaceAll('"', "'").replace(/[#%<>]/g, encodeURIComponent)}`;
}
