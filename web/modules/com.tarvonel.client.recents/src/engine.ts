import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { declareEventBus, FeatureEngine } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { getTranslations } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";

const RecentsDeliveryEngineEventBus = declareEventBus(
  "com.tarvonel.client.recents.impl",
  "RecentsDeliveryEngineEventBus",
);

/** Recent items are read by their screen itself; here they get their console app. */
export class DeliveryEngineImpl extends FeatureEngine {
  protected override readonly viewName = "RECENTS.VIEW";
  protected override readonly busClass = RecentsDeliveryEngineEventBus;

  constructor() {
    super();
    const [am, pm] = [this.translate("TAG0021"), this.translate("TAG0022")];
    if (am && pm) DatetimeUtil.setAmPmText(am, pm);
  }

  /** Empty where the technician's language has no such text. */
  translate(tag: string): string {
    return getTranslations().getDictionary("DPXSEARCH").T(tag, "");
  }
}

KLOR.Package("com.tarvonel.client.recents.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
