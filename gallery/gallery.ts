/** Shows every widget of a tablet in every state. `npm run gallery` opens it. */
import "#modules/com.tarvonel.client.ui.components.modern/src/module";
import { showWidgets } from "./widgets.ts";

showWidgets("klor.navcontainer");
