import structure from "./structure.css?inline";
import { addStyles } from "./styles.ts";

/** Without these rules containers would not arrange what they hold. */
addStyles(structure);
