import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { FeatureEngine } from "./feature-engine.ts";

/** An engine that uses the search's dictionary, also for "AM" and "PM". */
export abstract class SearchTextsEngine extends FeatureEngine {
  constructor() {
    super();
    const [am, pm] = [this.translate("TAG0021"), this.translate("TAG0022")];
    if (am && pm) DatetimeUtil.setAmPmText(am, pm);
  }

  /** Empty if the technician's language has no such text. */
  translate(tag: string): string {
    return KLOR.getClient().getServiceInstance("com.tarvonel.client.translation")!.getDictionary("DPXSEARCH").T(tag);
  }
}
