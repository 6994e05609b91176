import { KLOR, packageName } from "#lib/utils";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { hasRight } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { valuesOf } from "../configuration/mapped-values.ts";
import { readConfiguration } from "../configuration/stored-configuration.ts";
import { currentIdOf } from "../edits/change-log.ts";
import type { Edit } from "../edits/planned-edit.ts";
import { SyncData } from "../edits/sync-data.ts";
import { SavingOperation } from "../explorer-operation.ts";
import type { Values } from "../requests.ts";
import { familyOf } from "../tree/family.ts";
import { notingSale, withParts } from "../tree/parts-follow.ts";

type Name = "ASTERWELL.APPLY_FIELD_UPDATE";

/**
 * Gives records the values of one of the office's field maps, and their parts too if asked. Fields that the technician may only
 * read, or that can't hold the value, stay as they are, since no sync would send them to the org; the answer is then false.
 */
export class ApplyFieldUpdate extends SavingOperation<Name> {
  protected override readonly failure = false;

  protected override async perform({ targetIds, mapName, cascade }: Ask<Name>): Promise<boolean> {
    const { mappings } = await readConfiguration("user");
    const map = mappings?.find(({ name }) => name === mapName);
    if (!map) return false;
    const { targetObjectName: objectName, mappingFields = [] } = map;
    const describe = await shareDescribe(objectName);
    const named = new Set(mappingFields.flatMap(({ targetField }) => targetField || []));
    const open = describe.fields.filter(({ updateable }) => updateable).map(({ name }) => name);
    const usable = Object.entries(valuesOf(mappingFields, describe)).filter(([field]) => open.includes(field));
    const values = Object.fromEntries(usable);
    const editOf = (Id: string, own: Values): Edit => ({ objectName, operation: "update", values: { ...own, Id } });
    return SyncData.inTurn(async (write) => {
      const [moved, families] = await Promise.all([
        Promise.all(targetIds.map((Id) => withParts(editOf(Id, values)))),
        Promise.all(targetIds.map((Id) => (cascade ? familyOf({ Id, nodeType: "IB" }) : []))),
      ]);
      const parts = families.flatMap(([, ...below]) => below.map(({ Id }) => editOf(Id, withoutLinks(values))));
      const edits = joined([...parts, ...moved.flat()]);
      const taken = edits.filter((edit) => hasRight("updateable", currentIdOf(edit.values.Id), describe));
      await write(taken, () => moved.flatMap(notingSale));
      return usable.length === named.size && taken.length === edits.length;
    });
  }
}

/** A machine's parts stay in it, whatever machine it is put into. */
function withoutLinks(values: Values): Values {
  const links = ["Parent__c", "Top_Level__c"].map(packageName);
  return Object.fromEntries(Object.entries(values).filter(([name]) => !links.includes(name)));
}

/** Merges the edits of each record into one. */
function joined(edits: readonly Edit[]): Edit[] {
  const byId = new Map<string, Edit>();
  for (const edit of edits) {
    const { Id } = edit.values;
    byId.set(Id, { ...edit, values: { ...byId.get(Id)?.values, ...edit.values } });
  }
  return [...byId.values()];
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("ApplyFieldUpdate", ApplyFieldUpdate);
