/** Shows every widget of a phone in every state. */
import "#modules/com.tarvonel.client.ui.components.touch/src/module";
import { addStyles } from "#toolkit/theme/styles";
import shell from "../web/modules/com.tarvonel.client.dpxconsole.ui.phone/src/console.css?inline";
import phone from "../web/modules/com.tarvonel.client.ui.touch.themes.orange/src/phone.css?inline";
import { showWidgets } from "./widgets.ts";

showWidgets("klor.container");
addStyles(phone);
addStyles(shell);
