/** Reads the org's settings for calendars. */
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { readColors, readSettings } from "./calendar-settings.ts";
import { PRIORITIES } from "./priorities.ts";
import type { MobileSetting, PriorityColors } from "./requests.ts";

/**
 * Answers with a color for each known priority, even if the org has stored none.
 */
export class GetPriorityColors extends Operation<"DPXEVENTDELIVERY.GET_PRIORITY_COLORS"> {
  protected override async perform(): Promise<PriorityColors> {
    const usual = Object.entries(PRIORITIES).map(([priority, { usualColor }]) => [priority, usualColor]);
    // The stored colors must be spread last to replace the usual ones. If only one priority has a
    // stored row, that one changes and the others keep their usual color.
    return { ...Object.fromEntries(usual), ...(await readColors()) };
  }
}

type Name = "DPXEVENTDELIVERY.RETRIEVE_MOBILE_SETTINGS";

export class RetrieveMobileSettings extends Operation<Name> {
  /**
   * Passes the rows on as stored; an id without a row gets no default here.
   */
  protected override async perform({ settingIds }: Ask<Name>): Promise<MobileSetting[]> {
    return readSettings(settingIds);
  }
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxeventdelivery.operations");
operations.Class("GetPriorityColors", GetPriorityColors);
operations.Class("RetrieveMobileSettings", RetrieveMobileSettings);
