/*
 * Reads all rows of the two place objects side by side and returns them under their object names.
 */
import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { readRows } from "../read-rows.ts";
import { objectOf } from "../records.ts";

type Name = "ASTERWELL.GET_LOCATIONS";

/** Lists the places on the device, by object. */
export class GetLocations extends Operation<Name> {
  protected override async perform({ fields }: Ask<Name>): Promise<Answer<Name>> {
    const rows = (["LOCATION", "SUBLOCATION"] as const).map(objectOf).map(async (objectName) => {
      // The requested fields are keyed by object name too. An object without an entry there is
      // read with its Id alone.
      const columns = (fields?.[objectName] ?? ["Id"]).map(sqlName);
      const query = sql`SELECT ${columns} FROM ${sqlName(objectName)}`;
      return [objectName, await readRows(query)] as const;
    });
    // Pairs of name and rows become one object. A read that rejects makes the whole answer fail.
    return Object.fromEntries(await Promise.all(rows));
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetLocations", GetLocations);
