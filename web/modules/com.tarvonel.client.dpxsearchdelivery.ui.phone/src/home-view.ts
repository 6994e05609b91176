/*
 * Registers the phone's list of searches, which changes only the title of SearchesView, to the
 * text that the results view shows for going back.
 */
import { SearchesView } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import { translateSearch } from "#toolkit/core/texts";
import { define } from "#toolkit/toolkit";

export class HomeView extends SearchesView {
  get title(): string {
    return translateSearch("TAG0013", "Lists");
  }
}

define("com.tarvonel.client.dpxsearchdelivery.ui.phone.api.HomeView", "dpx.search.home", HomeView);
