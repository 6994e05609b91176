/*
 * Puts a search button in front of the record actions, which get the same metamodel and content
 * area as this bar. The bar doesn't open the search itself: a tap sends events through the KLOR
 * client, and other screens respond to them.
 */
import { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { alert } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { Button, Container, type Defaults, define } from "#toolkit/toolkit";
import { Actions } from "../../actions/actions.ts";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import type { ContentArea } from "../contentarea/content-area.ts";
import type { ScreenOptions } from "../screen.ts";

interface ToolBarOptions extends ScreenOptions {
  contentarea: ContentArea;
}

/** The button for the search, and the actions for the chosen record. */
export class ToolBarItems extends Container<ToolBarOptions> {
  static override readonly options: Defaults<ToolBarItems> = {
    ...Container.options,
    cls: "dpx-console-titlebar explorer-toolbar",
    layout: "hbox",
  };

  readonly meta!: Metamodel;
  readonly contentarea!: ContentArea;

  override initialize(): void {
    super.initialize();
    this.add([
      Button.create({
        text: translate("GRLENS001_TAG053"),
        ui: "klor-default",
        iconCls: "klor-lookup-icon",
        handler: () => this.#openSearch(),
      }),
      Actions.create({ meta: this.meta, contentarea: this.contentarea }),
    ]);
  }

  #openSearch(): void {
    // Checked at each tap, not when the bar is built, so search definitions that the metamodel
    // gets later still count. With an empty list, the technician gets a message and neither event
    // is sent.
    if (this.meta.advanceSearch.length === 0) {
      void alert({ title: translate("GRLENS001_TAG120"), message: translate("GRLENS001_TAG121") });
      return;
    }
    const client = KLOR.getClient();
    client.triggerEvent(new Event("IB_SEARCH_ACTION_CALL", this));
    // IBTree listens for this: if a filter is ticked, it clears the filters and reads the tree
    // again, otherwise it does nothing.
    client.triggerEvent(new Event("CLEAR_FILTERS_MESSAGE", this, {}));
  }
}

define("com.tarvonel.client.asterwell.ibToolBar.ToolBarItems", "asterwell.ibToolBar", ToolBarItems);
