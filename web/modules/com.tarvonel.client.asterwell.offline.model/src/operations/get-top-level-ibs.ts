import { KLOR, packageName } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { Answer, Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { readTemplates } from "../configuration/stored-configuration.ts";
import { ExplorerOperation, type ForeignRequest } from "../explorer-operation.ts";
import { readRows } from "../read-rows.ts";
import { objectOf, type StoredRecord } from "../records.ts";
import type { Machine, ProductTemplate } from "../requests.ts";
import { readCustomers, readNamesOf } from "../tree/customers.ts";
import { readTree } from "../tree/hidden-fields.ts";
import { topLevelMachines } from "../tree/machines.ts";

type Name = "ASTERWELL.GET_TOP_LEVEL_IBS";

const NOTHING = { ibs: [], accounts: [], locations: [], sublocations: [], templates: {}, transients: [] };

/** Reads the records of a customer's tree: machines, and all places and customers that they belong to. */
export class GetTopLevelIBs extends ExplorerOperation<Name> {
  protected override readonly failure = NOTHING;

  protected override async perform({ accountId, filters = [], fields }: Ask<Name>): Promise<Answer<Name>> {
    const ibs = await topLevelMachines(accountId, filters, fields);
    // with filters, only the places of found machines show; if no machine is found, all of the customer's places do
    const isWhole = filters.length === 0 || ibs.length === 0;
    const sublocations = await this.#readSublocations(ibs, isWhole ? accountId : undefined);
    const locations = await readUpwards(
      "LOCATION",
      [...valuesOf(ibs, "Site__c"), ...valuesOf(sublocations, "Location__c")],
      isWhole ? accountId : undefined,
    );
    const owners = [accountId ?? "", ...valuesOf(ibs, "Company__c"), ...valuesOf(locations, "Account__c")];
    const [accounts, templates, incomplete] = await Promise.all([
      readCustomers(owners),
      templatesOf(ibs),
      readRows(sql`SELECT Id FROM ClientSyncLogTransient`),
    ]);
    return { ibs, accounts, locations, sublocations, templates, transients: incomplete.map(({ Id }) => Id) };
  }

  protected override answersTo({ params }: ForeignRequest, records: Answer<Name>): unknown[] {
    return [{ ...records, params }];
  }

  /** The application may know only the name of a sub-location. The rest is then taken from a machine in it. */
  async #readSublocations(ibs: Machine[], accountId?: string): Promise<StoredRecord[]> {
    const known = await readUpwards("SUBLOCATION", valuesOf(ibs, "Sub_Location__c"), accountId);
    const ids = new Set(known.map(({ Id }) => Id));
    const machines = new Map(ibs.map((machine) => [machine[packageName("Sub_Location__c")] as string, machine]));
    const missing = [...machines.keys()].filter((id) => id && !ids.has(id));
    const guessed = (await readNamesOf(missing)).map((named) => {
      const machine = machines.get(named.Id)!;
      return {
        ...named,
        [packageName("Location__c")]: machine[packageName("Site__c")] ?? null,
        [packageName("Account__c")]: machine[packageName("Company__c")] ?? null,
      };
    });
    return [...known, ...guessed];
  }
}

/** The field's values, without duplicates. */
function valuesOf(records: StoredRecord[], field: string): string[] {
  const name = packageName(field);
  return [...new Set(records.map((record) => record[name] as string))].filter(Boolean);
}

/** The places with these ids, the customer's places if one is given, and all places above them. */
async function readUpwards(
  nodeType: "LOCATION" | "SUBLOCATION",
  ids: string[],
  accountId?: string,
): Promise<StoredRecord[]> {
  const table = objectOf(nodeType);
  // not every device has a table for sub-locations
  const read = (where: Record<string, string | string[]>) =>
    nodeType === "LOCATION" ? readStrictly(table, where) : readRows(selectFrom(table, where));
  const found = accountId ? await read({ [packageName("Account__c")]: accountId }) : [];
  const asked = new Set(found.map(({ Id }) => Id));
  let wanted = [...ids, ...valuesOf(found, "Parent__c")];
  for (;;) {
    const missing = wanted.filter((id) => !asked.has(id));
    if (missing.length === 0) return found;
    for (const id of missing) asked.add(id);
    const above = await read({ Id: missing });
    found.push(...above);
    wanted = valuesOf(above, "Parent__c");
  }
}

/** Fails if the places can't be read: a tree without them would look as if there were no machines. */
function readStrictly(table: string, where: Record<string, string | string[]>): PromiseLike<StoredRecord[]> {
  return readTree(selectFrom(table, where));
}

/** Templates say how products are shown and which values new ones start with. Only some machines have one. */
async function templatesOf(ibs: Machine[]): Promise<Record<string, ProductTemplate>> {
  const ids = valuesOf(ibs, "GearlensTemplate__c");
  if (ids.length === 0) return {};
  const templates = await readTemplates(ids).catch(() => []);
  return Object.fromEntries(templates.map((template) => [template.sfdcId, template]));
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetTopLevelIBs", GetTopLevelIBs);
