import { packageName } from "#lib/utils";
import { conditionsFor } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { Http } from "./http.ts";

interface Place {
  Id: string;
  parent?: string;
}

/** Asks the org for all places that share a topmost place with the given ones, and adds the given ones at the end. */
export async function placesAround(ids: string[], http = new Http()): Promise<string[]> {
  const below = new Set<string>();
  for (let level = await topmost(ids, http); level.length > 0; ) {
    const found = await findPlaces(packageName("Parent__c"), level, http);
    level = found.map(({ Id }) => Id).filter((id) => !below.has(id));
    for (const id of level) below.add(id);
  }
  return [...below, ...ids];
}

/** Empty if the places are part of each other in a circle. */
async function topmost(ids: string[], http: Http): Promise<string[]> {
  const asked = new Set<string>();
  const tops = new Set<string>();
  for (let wanted = [...new Set(ids)]; wanted.length > 0; ) {
    for (const id of wanted) asked.add(id);
    const places = await findPlaces("Id", wanted, http);
    for (const { Id, parent } of places) if (!parent) tops.add(Id);
    wanted = [...new Set(places.flatMap(({ parent }) => parent || []))].filter((id) => !asked.has(id));
  }
  return [...tops];
}

async function findPlaces(field: string, ids: string[], http: Http): Promise<Place[]> {
  const [table, parent] = [packageName("Site__c"), packageName("Parent__c")];
  const found = conditionsFor(field, ids).map((condition) =>
    http.findAllowed<Record<string, string>>(`SELECT Id, ${parent} FROM ${table} WHERE ${condition}`),
  );
  return (await Promise.all(found)).flat().map((record) => ({ Id: record["Id"]!, parent: record[parent] }));
}
