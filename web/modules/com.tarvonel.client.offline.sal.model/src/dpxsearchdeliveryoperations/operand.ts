/** What a configured condition compares a field with. */
import { getUserInfo } from "../utils/colleagues.ts";
import { isDateWord, meaningFor } from "../utils/data/date-words.ts";
import type { ObjectDescribe } from "../utils/meta-data/describes.ts";

/** Some words mean the technician, or the stock in their van. */
export function idMeantBy(operand: string): string | undefined {
  const { UserId, UserTrunkDetail } = getUserInfo();
  const ids: Record<string, string | undefined> = {
    "klor.currentuser": UserId,
    "klor.currentuserid": UserId,
    "klor.usertrunk": UserTrunkDetail?.Id,
  };
  const word = operand.toLowerCase();
  return word in ids ? (ids[word] ?? "") : undefined;
}

export function operandFor(
  configured: string,
  field: string,
  type: string,
  { recordTypeInfos }: Readonly<ObjectDescribe>,
): string {
  if (field === "RecordTypeId") {
    const recordType = recordTypeInfos.find(({ name, fixedName }) => [name, fixedName].includes(configured));
    return recordType?.recordTypeId ?? configured;
  }
  const word = configured.toLowerCase().replace(/^klor\./, "");
  const dateWord = word.charAt(0).toUpperCase() + word.slice(1);
  return isDateWord(dateWord) ? meaningFor(type, dateWord) : configured;
}
