import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Place } from "./requests.ts";

/** Returns the place that the order gives. An office with better data can replace this operation with its own. */
export class GetLocation extends Operation<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_LOCATION"> {
  protected override perform(place: Ask<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_LOCATION">): Place {
    return place;
  }
}
