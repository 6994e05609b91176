import { KLOR } from "#lib/utils";
import {
  copiedTo,
  isDateWord,
  meaningFor,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/date-words";
import { mappedReference } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/mapping-words";
import { misfit, TIMES } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/mapping/typed-values";
import type {
  ObjectDescribe,
  RecordTypeInfo,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { wholeId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/whole-id";
import type { Values } from "../requests.ts";
import type { MappedField } from "./explorer-configuration.ts";

/**
 * The values that the office has configured for a record. It may write "Today", a word for the technician, or the name of a
 * record type. What a field can't hold is left out, since the org would refuse the record.
 */
export function valuesOf(
  mapped: readonly MappedField[],
  { fields, recordTypeInfos }: Readonly<ObjectDescribe>,
): Values {
  const typeOf = (field: string) => fields.find(({ name }) => name === field)?.type;
  return Object.fromEntries(
    mapped.flatMap(({ targetField, value }) => {
      if (!targetField) return []; // a row that the office left unfinished
      const isRecordType = targetField === "RecordTypeId";
      const type = typeOf(targetField);
      const meant = isRecordType ? recordTypeOf(value, recordTypeInfos) : meaningOf(value, type);
      const mistake = misfit(type, meant, targetField, value);
      if (mistake) KLOR.getLoggingService().getLogger("zavaz-mapping-service").error(`Field Mapping: ${mistake}`);
      return meant === undefined || mistake ? [] : [[targetField, meant]];
    }),
  );
}

function recordTypeOf(value: string, recordTypes: readonly RecordTypeInfo[]): string | undefined {
  const isMeant = ({ name, fixedName, recordTypeId }: RecordTypeInfo) =>
    [name, fixedName].includes(value) || recordTypeId === wholeId(value);
  return recordTypes.find(isMeant)?.recordTypeId;
}

/** "today" and "klor.today" mean the technician's day. In a field for date and time, a day means its beginning. */
function meaningOf(value: string | undefined, type: string | null | undefined): string {
  const person = type === "reference" && mappedReference(value?.toUpperCase() ?? "");
  if (person) return person.key;
  const word = (value ?? "").toLowerCase().replace(/^klor\./, "");
  const dateWord = word.charAt(0).toUpperCase() + word.slice(1);
  const ownType = dateWord === "Now" ? "datetime" : "date";
  const meant = isDateWord(dateWord)
    ? meaningFor(TIMES.includes(type!) ? type : ownType, dateWord)
    : copiedTo(type, value ?? "");
  return meant === value ? meant : meant.replace(/^(\S+) (\S+)$/, "$1T$2.000+0000");
}
