import { defineConfig } from "vite";
import { css } from "./tools/icons.mjs";

/** For pages that are served from their sources: the gallery, and those of the measurements. */
export default defineConfig({ css });
