import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Place } from "./requests.ts";

/** Answers the place as it was asked: nothing has to be read for it. */
export class GetLocation extends Operation<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_LOCATION"> {
  protected override perform(place: Ask<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GET_LOCATION">): Place {
    return place;
  }
}
