/** The widgets of tablet screens. Importing a unit registers its widgets under their class names and type names. */
import "./data.ts";
import "./controls.ts";
import "./form.ts";
import "./navigation.ts";
import "./popups.ts";
import "./notifications.ts";
import "./impl.ts";
