import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Place } from "./requests.ts";

/** Answers the place that the order states. An office that knows better can put its own operation in the place of this one. */
export class GetLocation extends Operation<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_LOCATION"> {
  protected override perform(place: Ask<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_LOCATION">): Place {
    return place;
  }
}
