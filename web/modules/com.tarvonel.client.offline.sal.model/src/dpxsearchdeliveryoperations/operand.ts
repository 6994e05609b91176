/** Works out the values that configured conditions compare fields with. */
import { toTimeOfDay } from "#lib/datetimeutils/time-of-day";
import { getUserInfo } from "../utils/colleagues.ts";
import { dayOf, isDateWord, meaningFor } from "../utils/data/mapping/date-words.ts";
import type { ObjectDescribe } from "../utils/meta-data/describes.ts";
import { wholeId } from "../utils/whole-id.ts";

/**
 * Returns the id that a configured text stands for. Record types are configured by name, and some words stand for the
 * technician or the stock in their van.
 */
export function idMeantBy(
  configured: string,
  field: string,
  { recordTypeInfos }: Readonly<ObjectDescribe>,
): string | undefined {
  if (field === "RecordTypeId") {
    const recordType = recordTypeInfos.find(({ name, fixedName }) => [name, fixedName].includes(configured));
    return recordType?.recordTypeId ?? wholeId(configured);
  }
  const { UserId = "", UserTrunkDetail } = getUserInfo();
  const ids = new Map([
    ["klor.currentuser", UserId],
    ["klor.currentuserid", UserId],
    ["klor.usertrunk", UserTrunkDetail?.Id ?? ""],
  ]);
  return ids.get(configured.toLowerCase());
}

/**
 * Returns the value that a configured text stands for: "today" and "klor.today" are a day, and times of day may be in
 * the org's own format. Any other text is taken literally.
 */
export function valueMeantBy(configured: string, type: string): string {
  if (type === "time") return String(toTimeOfDay(configured));
  const word = configured.toLowerCase().replace(/^klor\./, "");
  const dateWord = word.charAt(0).toUpperCase() + word.slice(1);
  if (!isDateWord(dateWord)) return configured;
  const isDayOfMoment = type === "datetime" && dateWord !== "Now";
  return isDayOfMoment ? dayOf(dateWord) : meaningFor(type, dateWord);
}
