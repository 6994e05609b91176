/** Every widget in every state, to look at our work. `npm run gallery` opens it. */
import { showWidgets } from "./widgets.ts";

showWidgets();
