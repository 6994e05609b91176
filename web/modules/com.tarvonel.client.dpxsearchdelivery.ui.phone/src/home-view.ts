import { SearchesView, translate } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import { define } from "#toolkit/toolkit";

export class HomeView extends SearchesView {
  protected get title(): string {
    return translate("TAG0013", "Lists");
  }
}

define("com.tarvonel.client.dpxsearchdelivery.ui.phone.api.HomeView", "dpx.search.home", HomeView);
