/** Words in mappings that stand for a value, such as "Today" or "KLOR.CURRENTUSER". */
import { DatetimeUtil } from "#lib/datetimeutils";
import { getUserInfo } from "../../colleagues.ts";
import { isDateWord, meaningFor, storedStartOf } from "./date-words.ts";

const DATE_WORDS: Record<string, string> = {
  "KLOR.NOW": "Now",
  "KLOR.TODAY": "Today",
  "KLOR.TOMORROW": "Tomorrow",
  "KLOR.YESTERDAY": "Yesterday",
};
const USER_WORDS = ["KLOR.CURRENTUSERID", "KLOR.CURRENTUSER", "KLOR.OWNER"];

/**
 * The moment or day that a word means to a field of this type; nothing for other texts. "Now" is cut to whole minutes,
 * which screens show and take: with its seconds, it would be later than an end that the technician picks in the same
 * minute.
 */
export function mappedMoment(text: string, type?: string | null): string | undefined {
  const word = DATE_WORDS[text] ?? text;
  if (isDateWord(word)) {
    const moment = meaningFor(type, word);
    return type === "datetime" ? moment.replace(/\d\d$/, "00") : moment;
  }
  const [, day, time] = /^(\d{4}-\d\d-\d\d)([ T]\d\d:\d\d.*)?$/.exec(text) ?? [];
  if (!day) return undefined;
  if (type === "datetime") return time ? DatetimeUtil.convertDatetimeForSave(text) : storedStartOf(day);
  return type === "date" ? day : undefined;
}

/** The id and the name of the technician, or of the stock in their van. */
export function mappedReference(text: string): { key: string; value: string } | undefined {
  const isTrunk = text === "KLOR.USERTRUNK";
  if (!isTrunk && !USER_WORDS.includes(text)) return undefined; // spares most texts the copy that `getUserInfo` makes
  const { UserId = "", UserName = "", UserTrunkDetail: trunk } = getUserInfo();
  return isTrunk ? { key: trunk?.Id ?? "", value: trunk?.Name ?? "" } : { key: UserId, value: UserName };
}

/** A field that is copied from the same line, or from its header. */
export function mappedField(text: string): { field: string; isOfHeader: boolean } | undefined {
  const [, record, field] = /^KLOR\.(CURRENTRECORD|CURRENTRECORDHEADER)\.(.*)$/.exec(text) ?? [];
  return field === undefined ? undefined : { field, isOfHeader: record === "CURRENTRECORDHEADER" };
}
