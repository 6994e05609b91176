import structure from "./structure.css?inline";
import { wear } from "./wear.ts";

/** Without these rules containers would not arrange what they hold. */
wear(structure);
