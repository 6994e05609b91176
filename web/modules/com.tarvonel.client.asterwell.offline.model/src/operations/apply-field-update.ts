import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { familyOf } from "../family.ts";
import { valuesOf } from "../mapped-values.ts";
import { withParts } from "../moved-machines.ts";
import { readConfiguration } from "../stored-configuration.ts";
import { SyncData } from "../utils/sync-data.ts";

type Name = "ASTERWELL.APPLY_FIELD_UPDATE";

/**
 * Gives records the values that the office has named for them, and their parts too if asked. What the technician may only read
 * stays as it is, since no sync would tell the org of it: then the answer is false.
 */
export class ApplyFieldUpdate extends Operation<Name> {
  protected override async perform({ targetIds, mapName, cascade }: Ask<Name>): Promise<boolean> {
    const { mappings } = await readConfiguration("user");
    const map = mappings?.find(({ name }) => name === mapName);
    if (!map) return false;
    const { targetObjectName: objectName, mappingFields = [] } = map;
    const describe = await shareDescribe(objectName);
    const named = Object.entries(valuesOf(mappingFields, describe));
    const open = describe.fields.filter(({ updateable }) => updateable).map(({ name }) => name);
    const values = Object.fromEntries(named.filter(([field]) => open.includes(field)));
    const families = await Promise.all(targetIds.map((Id) => (cascade ? familyOf({ Id, nodeType: "IB" }) : [{ Id }])));
    const ids = new Set(families.flat().map(({ Id }) => Id));
    const edits = [...ids].map((Id) => ({ objectName, operation: "update" as const, values: { ...values, Id } }));
    await SyncData.writeRecords(cascade ? edits : (await Promise.all(edits.map((edit) => withParts(edit)))).flat());
    return Object.keys(values).length === named.length;
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("ApplyFieldUpdate", ApplyFieldUpdate);
