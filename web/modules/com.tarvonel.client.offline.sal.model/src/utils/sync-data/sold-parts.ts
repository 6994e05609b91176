/**
 * When the technician gives a machine another owner, parts that had the same one get it, too. If that is given up later, these parts go
 * back with the machine. But an owner that somebody has chosen for a part stays, even if it is the same.
 */
import { packageName } from "#lib/utils";
import { type Sql, sql, sqlName } from "#lib/utils/sql";
import { caching } from "../cache/table-cache.ts";
import { deleteFrom } from "../statements.ts";

/**
 * The cache key for the machine with which a part was sold. The part's id follows. The value is JSON, since only there a new record's id
 * gives way to the server's.
 */
export const SOLD_WITH = "SOLD_WITH";

const ALL = sql`key LIKE ${`${SOLD_WITH}.%`}`;

export function notingSold(partId: string, machineId: string): Sql[] {
  return caching(`${SOLD_WITH}.${partId}`, JSON.stringify(machineId));
}

/** Run this when somebody chooses an owner for the machine itself. */
export function forgettingSold(machineId: string): Sql {
  return deleteFrom("ClientCache", { key: `${SOLD_WITH}.${machineId}` });
}

export function forgettingAllSold(condition: Sql): Sql {
  return sql`DELETE FROM ClientCache WHERE ${ALL} AND ${condition}`;
}

/** Selects the machines with which parts were sold, as they are now, each with the id of its part as `soldPart`. */
export function selectingSellers(): Sql {
  return sql`SELECT seller.*, substr(key, ${SOLD_WITH.length + 2}) AS soldPart
    FROM ClientCache JOIN ${sqlName(packageName("Installed_Product__c"))} AS seller ON seller.Id = trim(value, '"') WHERE ${ALL}`;
}
