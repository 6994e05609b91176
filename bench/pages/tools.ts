/** The first screen of the application, built from nothing but fixed texts. */
import { prepareWidgets, show } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import "#modules/com.tarvonel.client.toolspages.ui.largemodern/src/api";
import { toolPanels } from "#modules/com.tarvonel.client.toolspages.ui.largemodern/src/home/panels";

const nothing = () => {};

prepareWidgets();
show("klor.navcontainer", {
  items: toolPanels(false, false, {
    startSync: nothing,
    resolveConflict: nothing,
    setLocationTracking: nothing,
    signOut: nothing,
    viewApiKey: nothing,
  }),
});
