/*
 * Lists an object's record types for a technician to choose from, taken from the processed
 * describes that pages share. If they can't be read, there is simply nothing to choose.
 */
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { recordTypesOf } from "./object-describes.ts";
import type { RecordType } from "./transaction-describe.ts";

/** Returns the record types that the technician may choose. */
export class GetRecordTypes extends Operation<"DPXDELIVERY.GET_RECORD_TYPES"> {
  protected override async perform({ objectName }: Ask<"DPXDELIVERY.GET_RECORD_TYPES">): Promise<RecordType[]> {
    const recordTypes = await recordTypesOf(objectName);
    // Leaves out "Master" and record types for whose id no fixed name was found.
    return recordTypes.filter(({ name, fixedName }) => fixedName && name !== "Master");
  }

  protected override recover(): RecordType[] {
    return [];
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("GetRecordTypes", GetRecordTypes);
