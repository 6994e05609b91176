/** Requests that the card passes on to the device: phone numbers and places to open. */
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/**
 * A missing or empty number is dropped without an error, so the device is never asked to write to
 * nobody. The request has no answer, hence `undefined`.
 */
export class SMSContact extends Operation<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.SMS_CONTACT"> {
  protected override perform({ phone }: Ask<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.SMS_CONTACT">): undefined {
    if (phone) Facade.createSMSRequest().execute({ phone });
  }
}

export class TELContact extends Operation<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.TEL_CONTACT"> {
  protected override perform({ phone }: Ask<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.TEL_CONTACT">): undefined {
    if (phone) Facade.createTELRequest().execute({ phone });
  }
}

/**
 * Passes on the place as it is, while the phone requests wrap their number in an object. It checks
 * that there is a place, not that its fields are filled.
 */
export class GEOLocation extends Operation<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GEO_LOCATION"> {
  protected override perform({ location }: Ask<"DPXDELIVERY.EXTENSION.SUMMARYVIEW.GEO_LOCATION">): undefined {
    if (location) Facade.createGEORequest().execute(location);
  }
}
