import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { belongsToItself } from "../family.ts";
import { withParts } from "../moved-machines.ts";
import { objectOf, references } from "../records.ts";
import { type Edit, SyncData } from "../utils/sync-data.ts";

type Name = "ASTERWELL.UPDATE_IB_HIERARCHY";

/** Moves a machine to another place with all that it is made of, or a place into another one. */
export class UpdateIBHierarchy extends Operation<Name> {
  protected override async perform({ objectName, record }: Ask<Name>): Promise<undefined> {
    const { Id, Parent = "", Site = "", Sub_Location = "" } = record;
    const isMachine = objectName === objectOf("IB");
    const values = { ...references(isMachine ? { Parent, Site, Sub_Location } : { Parent }), Id };
    if (await belongsToItself({ objectName, record: values })) throw new Error("Nothing can be part of itself");
    const edit: Edit = { objectName, operation: "update", values };
    await SyncData.writeRecords(await withParts(edit));
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("UpdateIBHierarchy", UpdateIBHierarchy);
