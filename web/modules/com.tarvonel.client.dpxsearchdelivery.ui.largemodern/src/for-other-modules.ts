/** The functions of the search screens, under the class names that other modules use. */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { openRecord, storeIdOf } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import { KLORVertPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { Configurable, type Defaults, define, type Model } from "#toolkit/toolkit";
import { forgetFolding } from "./memory.ts";
import { cancelDownloadRecord, downloadRecord, tellStatus } from "./results/download-record.ts";
import { gridIdOf } from "./results/result-grid.ts";
import { stateOf } from "./results/row-state.ts";

class DownloadOnDemandHelper extends Configurable {
  /**
   * These fields hold the very functions that the result list's own code provides, so there is no
   * second implementation to keep in step.
   */
  readonly triggerDownloadStatusEvent = tellStatus;
  readonly downloadRecord = downloadRecord;
  readonly cancelDownloadRecord = cancelDownloadRecord;

  /**
   * The caller gets no promise, so it can't wait for the record or learn here that opening it
   * failed.
   */
  openRecord(row: Model): void {
    void openRecord(stateOf(row).recordId);
  }
}

class DynamicViewIdHelper extends Configurable {
  /**
   * Without an argument the id is built for an empty detail object id, as in getStoreId.
   */
  getGridId(detailObjectId = ""): string {
    return gridIdOf({ detailObjectId });
  }

  getStoreId(detailObjectId = ""): string {
    return storeIdOf({ detailObjectId });
  }
}

class CacheHelper extends BaseObject {
  /**
   * Static, so that callers need no instance.
   */
  static readonly refreshView = forgetFolding;
}

class DpxSearchContainer extends KLORVertPanel {
  /**
   * The inherited options come first, so that the full width and height win over them.
   */
  static override readonly options: Defaults<DpxSearchContainer> = {
    ...KLORVertPanel.options,
    width: "100%",
    height: "100%",
  };
}

const api = "com.tarvonel.client.dpxsearchdelivery.ui.largemodern.api";
// The same class is defined once under each name, so lookups by either one find it.
for (const name of ["DownloadOnDemandHelper", "dpxsearch.dodhelper"]) {
  define(`${api}.DownloadOnDemandHelper`, name, DownloadOnDemandHelper);
}
for (const name of ["DynamicViewIdHelper", "dpxsearch.dynamicviewidhelper"]) {
  define(`${api}.DynamicViewIdHelper`, name, DynamicViewIdHelper);
}
define(`${api}.DpxSearchContainer`, "dpxsearch.dpxsearchcontainer", DpxSearchContainer);
KLOR.Package(api).Class("CacheHelper", CacheHelper);
