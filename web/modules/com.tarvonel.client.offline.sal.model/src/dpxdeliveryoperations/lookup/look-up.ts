/*
 * Answers a lookup from up to three sources: the device's database, the explorer's and the server.
 * Both databases run the same statement, while the server gets the search and filters themselves.
 * The rows are gathered in one array in that order, then joined under the limit and converted to
 * records.
 */
import { shareDescribe } from "../../utils/meta-data/describes.ts";
import { logger } from "../logger.ts";
import type { FoundRecord, LookupAnswer, LookupQuestion } from "../lookup.ts";
import { filtersFor, unreadableIn } from "./filters.ts";
import { joinSources, toFoundRecord } from "./found-records.ts";
import { isInInstalledBase, searchInstalledBase } from "./installed-base-search.ts";
import { lookupStatement, searchDevice } from "./local-search.ts";
import { findNamedSearch, type NamedSearch } from "./named-search.ts";
import { searchServer } from "./server-search.ts";

interface Found extends Pick<LookupAnswer, "mistake" | "isFull"> {
  search: NamedSearch;
  records: FoundRecord[];
  hasFailedOnline: boolean;
}

/** Returns nothing if the configured search can't be read. Fails if the device has no describe of the object. */
export async function lookUp(asked: LookupQuestion): Promise<Found | undefined> {
  const KeyWord = asked.KeyWord?.trim(); // keyboards add a blank to the words they suggest
  const question = { ...asked, KeyWord, SearchOperator: asked.SearchOperator || "contains" };
  const { ObjectName, RecordId, searchOnlineRecord } = question;
  const { searchesNeighbour = isInInstalledBase(ObjectName) } = question;
  const { fields } = await shareDescribe(ObjectName);
  const search = await findNamedSearch(question, fields);
  if (!search) return undefined;

  // The configured limit may be a number or text, so it is made text and then parsed: "25" and 25
  // both give 25. A RecordId asks for one record.
  const limit = RecordId ? 1 : Number.parseInt(String(search.limit), 10);
  const filters = filtersFor(question, search.filters);
  const statement = await lookupStatement(question, search, filters, limit);
  const { rows, missing } = await searchDevice(statement);
  // With a limit of 10, ten rows from the device spare the second search; nine don't.
  if (rows.length < limit && searchesNeighbour) {
    rows.push(...(await searchInstalledBase(statement, ObjectName)));
  }
  // An empty list means that nobody asked for an online search or that it found nothing, and
  // undefined means that it failed. `hasFailedOnline` rests on this difference.
  const online = searchOnlineRecord ? await searchServer(question, search, filters) : [];
  rows.push(...(online ?? []));
  logger().info("Lookup results retrieved");
  const records = joinSources(rows, limit).map((row) => toFoundRecord(row, search.brought));
  return {
    search,
    records,
    isFull: records.length === limit,
    hasFailedOnline: !online,
    mistake: unreadableIn(filters) ?? missing,
  };
}
