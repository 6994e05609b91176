import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { isDateWord, meaningFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/date-words";
import {
  type RecordTypeInfo,
  shareDescribe,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { wholeId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/whole-id";
import { familyOf } from "../family.ts";
import { withParts } from "../moved-machines.ts";
import { readConfiguration } from "../stored-configuration.ts";
import { SyncData } from "../utils/sync-data.ts";

type Name = "ASTERWELL.APPLY_FIELD_UPDATE";

/** Gives records the values that the office has named for them, and their parts too if asked. */
export class ApplyFieldUpdate extends Operation<Name> {
  protected override async perform({ targetIds, mapName, cascade }: Ask<Name>): Promise<boolean> {
    const { mappings } = await readConfiguration("user");
    const map = mappings?.find(({ name }) => name === mapName);
    if (!map) return false;
    const { targetObjectName: objectName, mappingFields = [] } = map;
    const { fields, recordTypeInfos } = await shareDescribe(objectName);
    const typeOf = (field: string) => fields.find(({ name }) => name === field)?.type;
    const values = Object.fromEntries(
      mappingFields.flatMap(({ targetField, value }) => {
        const isRecordType = targetField === "RecordTypeId";
        const meant = isRecordType ? recordTypeOf(value, recordTypeInfos) : meaningOf(value, typeOf(targetField));
        return meant === undefined ? [] : [[targetField, meant]];
      }),
    );
    const families = await Promise.all(targetIds.map((Id) => (cascade ? familyOf({ Id, nodeType: "IB" }) : [{ Id }])));
    const ids = new Set(families.flat().map(({ Id }) => Id));
    const edits = [...ids].map((Id) => ({ objectName, operation: "update" as const, values: { ...values, Id } }));
    await SyncData.writeRecords(cascade ? edits : (await Promise.all(edits.map(withParts))).flat());
    return true;
  }
}

function recordTypeOf(value: string, recordTypes: readonly RecordTypeInfo[]): string | undefined {
  const isMeant = ({ name, fixedName, recordTypeId }: RecordTypeInfo) =>
    [name, fixedName].includes(value) || recordTypeId === wholeId(value);
  return recordTypes.find(isMeant)?.recordTypeId;
}

/** "today" and "klor.today" mean the technician's day, and in a field for moments its beginning. */
function meaningOf(value: string | undefined, type: string | null | undefined): string {
  const word = (value ?? "").toLowerCase().replace(/^klor\./, "");
  const dateWord = word.charAt(0).toUpperCase() + word.slice(1);
  if (!isDateWord(dateWord)) return value ?? "";
  const ownType = dateWord === "Now" ? "datetime" : "date";
  const meant = meaningFor(type === "date" || type === "datetime" ? type : ownType, dateWord);
  return meant.includes(" ") ? `${meant.replace(" ", "T")}.000+0000` : meant;
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("ApplyFieldUpdate", ApplyFieldUpdate);
