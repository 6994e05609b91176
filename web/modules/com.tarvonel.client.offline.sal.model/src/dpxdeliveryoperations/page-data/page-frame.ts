import type { PageData } from "../../impl/page-data.ts";
import { getUserInfo } from "../../utils/colleagues.ts";

/** What the data of every page begin with. The only constant is the stock in the technician's van. */
export function pageFrame(): PageData {
  const trunk = getUserInfo().UserTrunkDetail?.Id ?? null;
  return {
    response: { stringMap: [] },
    pageDataSet: { sobjectinfo: {}, bubbleInfo: [] },
    detailDataSet: [],
    klorConstants: [{ key: "KLOR.USERTRUNK", value: trunk, value1: null, fieldsToNull: null }],
  };
}
