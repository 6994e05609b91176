import type { PageData } from "../../impl/page-data.ts";
import { getUserInfo } from "../../utils/colleagues.ts";

/** Returns the data that every page starts with. The only constant is the stock in the technician's van. */
export function pageFrame(): PageData {
  const trunk = getUserInfo().UserTrunkDetail?.Id ?? null;
  return {
    response: { stringMap: [] },
    pageDataSet: { sobjectinfo: {}, bubbleInfo: [] },
    detailDataSet: [],
    klorConstants: [{ key: "KLOR.USERTRUNK", value: trunk, value1: null, fieldsToNull: null }],
  };
}
