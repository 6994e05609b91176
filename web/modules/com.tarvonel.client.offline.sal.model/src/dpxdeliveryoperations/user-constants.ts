import type { PageData } from "../impl/page-data.ts";
import { getUserInfo } from "../utils/colleagues.ts";

/** What every page is told of its technician: the stock in the van. */
export function userConstants(): NonNullable<PageData["klorConstants"]> {
  const value = getUserInfo().UserTrunkDetail?.Id ?? null;
  return [{ key: "KLOR.USERTRUNK", value, value1: null, fieldsToNull: null }];
}
