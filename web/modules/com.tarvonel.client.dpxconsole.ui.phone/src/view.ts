import { View as ConsoleView, type ViewSettings } from "#modules/com.tarvonel.client.dpxconsole/src/screens";

/** A screen of the phone. Here a feature's engine goes by the name of a controller. */
export class View<Settings extends ViewSettings = ViewSettings> extends ConsoleView<Settings> {
  get controller(): this["deliveryEngine"] {
    return this.deliveryEngine;
  }

  getController(): this["deliveryEngine"] {
    return this.deliveryEngine;
  }
}
