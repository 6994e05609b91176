/*
 * Moves a record in the tree by one update of its place fields. The request's record is cut down
 * to those fields, and the ones it doesn't name are emptied. Inside one `SyncData.inTurn` callback
 * the move is then checked for a cycle, a deleted place and fields that the org keeps closed,
 * before `write` gets the edit that `withParts` returns. The first two checks end the move with an
 * error, the last one with `false`.
 */
import { KLOR, packageName } from "#lib/utils";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { changeLog } from "../edits/change-log.ts";
import type { Edit } from "../edits/planned-edit.ts";
import { SyncData } from "../edits/sync-data.ts";
import { SavingOperation } from "../explorer-operation.ts";
import { objectOf, references, type StoredRecord, valuesIn } from "../records.ts";
import type { Values } from "../requests.ts";
import { belongsToItself, refuseDeletedPlace } from "../tree/family.ts";
import { withParts, withSite } from "../tree/parts-follow.ts";

type Name = "ASTERWELL.UPDATE_IB_HIERARCHY";

/** Moves a machine with all of its parts to another place, or a place into another one. */
export class UpdateIBHierarchy extends SavingOperation<Name> {
  protected override readonly failure = false;

  protected override async perform({ objectName: given, record }: Ask<Name>): Promise<boolean> {
    const objectName = given || objectOf("IB");
    const { Id, ...named } = valuesIn(record);
    const isMachine = objectName === objectOf("IB");
    const places = placesIn(named, isMachine ? ["Parent", "Site", "Sub_Location"] : ["Parent"]);
    return SyncData.inTurn(async (write) => {
      const values = { ...(isMachine ? await withSite(places) : places), Id };
      if (await belongsToItself({ objectName, record: values })) throw new Error("Nothing can be part of itself");
      refuseDeletedPlace(values);
      if (await isFixed(objectName, values)) return false;
      await write(await withParts({ objectName, operation: "update", values }));
      return true;
    });
  }
}

/** The record's places, which it names by their fields or by short names. It is in none that it doesn't name. */
function placesIn(record: Values, links: readonly string[]): Values {
  const named = { ...references(record), ...record };
  const fields = links.map((link) => packageName(`${link}__c`));
  // A link that isn't named becomes "": a machine that comes with only a `Parent` gets an empty
  // `Site` and `Sub_Location`.
  return Object.fromEntries(fields.map((field) => [field, named[field] ?? ""]));
}

/** Whether the edit changes a place that the technician may not change. No sync would send that to the org. */
async function isFixed(objectName: string, { Id, ...places }: Edit["values"]): Promise<boolean> {
  const ids = changeLog().allIdsOf(Id);
  // With a local first id, neither describe nor stored row is read, and no place counts as fixed.
  if (isLocalId(ids[0]!)) return false;
  const { fields, updateable: isOpen } = await shareDescribe(objectName);
  // Only an explicit `false` closes the whole object. If the flag is undefined, the fields decide.
  const open = isOpen === false ? [] : fields.filter(({ updateable }) => updateable).map(({ name }) => name);
  const [stored] = await execQuery<StoredRecord>({ query: selectFrom<string>(objectName, { Id: ids }) });
  // A closed field may be named as long as it keeps its value. A stored null counts as "", like a
  // place that isn't named.
  return Object.entries(places).some(([name, place]) => !open.includes(name) && place !== (stored?.[name] ?? ""));
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("UpdateIBHierarchy", UpdateIBHierarchy);
