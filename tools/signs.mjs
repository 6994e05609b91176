// Signs in style sheets: `url("sign:wrench")` stands for the picture of that name, drawn a little stronger than it comes.
// It serves as a mask, so that a sign has the colour of the text beside it.
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

const STROKE = 2.25;

const signs = {
  postcssPlugin: "signs",
  /** @param {{ value: string }} declaration */
  Declaration(declaration) {
    if (declaration.value.includes("sign:")) declaration.value = declaration.value.replace(/sign:([a-z0-9-]+)/g, draw);
  },
};

/** What Vite needs to know to read our style sheets. */
export const css = { postcss: { plugins: [signs] } };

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
