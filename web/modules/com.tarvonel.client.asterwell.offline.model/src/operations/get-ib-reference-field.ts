/*
 * Reads one name field of a related object for a list of ids and returns the rows keyed by id,
 * together with the column they belong to.
 */
import { KLOR } from "#lib/utils";
import { sql, sqlName } from "#lib/utils/sql";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { readRows } from "../read-rows.ts";
import type { Values } from "../requests.ts";

type Name = "ASTERWELL.FETCH_VALUES";

/** Reads the names to show instead of the ids in a column of found machines. */
export class GetIBReferenceField extends Operation<Name> {
  protected override async perform({ kIds, kConfigDict }: Ask<Name>): Promise<Answer<Name>> {
    const { fieldName, fKeyNameField = "Name", relatedObjectName = "" } = kConfigDict;
    const rows = await readRows<Values>(
      sql`SELECT ${sqlName(fKeyNameField)}, Id FROM ${sqlName(relatedObjectName)} WHERE Id IN (${kIds})`,
    );
    // A row with Id "a" and Name "Pump" becomes { a: { Name: "Pump", Id: "a" } }. An id without a
    // row has no key, so callers must expect gaps.
    return { rField: fieldName, rData: Object.fromEntries(rows.map((row) => [row["Id"], row])) };
  }
}

const operations = KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations");
operations.Class("GetIBReferenceField", GetIBReferenceField);
