/*
 * Reads Id and Name for three lists of ids, each from the table of its node type. The three reads
 * run one after another.
 */
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { readRows } from "../read-rows.ts";
import { type NodeType, tableOf } from "../records.ts";

type Name = "ASTERWELL.GET_LOC_ACC_DETAILS";

/** Reads the names of places and customers. */
export class GetLocAccDetails extends Operation<Name> {
  protected override async perform({ locIds, sublocIds, accIds }: Ask<Name>): Promise<Answer<Name>> {
    return {
      locations: await readNames("LOCATION", locIds),
      sublocations: await readNames("SUBLOCATION", sublocIds),
      accounts: await readNames("ACCOUNT", accIds),
    };
  }
}

/**
 * Ids without a record are simply absent, and the query sets no order, so match the rows by Id and
 * not by position.
 */
function readNames(nodeType: NodeType, ids: string[]) {
  return readRows<{ Id: string; Name: string }>(sql`SELECT Id, Name FROM ${tableOf(nodeType)} WHERE Id IN (${ids})`);
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetLocAccDetails", GetLocAccDetails);
