/*
 * Finds the configured object, has searchStatement write one SQL query for it, and turns the found
 * rows into lists of keys and values. Answers are built on nothingFor, which names the object, so
 * successes and failures have the same shape. Columns such as value0 and record0 are matched by
 * position: the statement and readRecord must both number the fields that isShown accepts, in the
 * configured order.
 */
import { KLOR, packageField } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { withoutSqlValues } from "#lib/utils/sql-literal";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { translateWords } from "#toolkit/core/texts";
import type { SearchedObject } from "../dpxsearchutils/definition-format.ts";
import { keyOfRow } from "../dpxsearchutils/field-key.ts";
import { findSearchedObject } from "../dpxsearchutils/search-definition.ts";
import { shareDescribe } from "../utils/meta-data/describes.ts";
import { execQuery } from "../utils/query.ts";
import { currentIdOf } from "../utils/sync-data/open-records.ts";
import { displayType } from "./field-path.ts";
import { logger } from "./logger.ts";
import { sortedFields } from "./order.ts";
import type { ResultOrder, ResultValue, SearchQuestion, SearchResult, SearchResultSet } from "./requests.ts";
import { type FoundRow, isShown, searchStatement } from "./search-statement.ts";

/**
 * Searches one object on the device. The result names the object, even after a failure: screens wait until all objects
 * have answered.
 */
export class GetSearchResults extends Operation<"DPXSEARCHDELIVERY.GET_SEARCH_RESULTS"> {
  protected override async perform(question: SearchQuestion): Promise<SearchResultSet> {
    const object = await findSearchedObject(question.ObjectId);
    if (!object) throw new Error(`There is no search with the object ${question.ObjectId}`);
    const describe = await shareDescribe(object.objectDetails.objectApiName);
    let query: Sql;
    try {
      query = searchStatement(object, describe, question);
    } catch (error) {
      // A statement that can't be built is answered here, with a text that names the object.
      // Errors from the lookups before it or from the query go to recover, which gives a general
      // text.
      return { ...nothingFor(question), error: officeMistake("search", object.objectLable, error) };
    }
    logger().debug(() => `SEARCH QUERY: ${object.objectLable}, ${withoutSqlValues(String(query))}`);
    const found = await execQuery<FoundRow>({ query });
    for (const step of ["Processing Count", "Processing"]) logger().debug(`${step} ${object.objectLable}`);
    logger().info(`DATA COUNT: ${found.length}`);
    // while a sync gives a new record its id, the record can be in the table twice
    const rows = [...new Map(found.map((row) => [currentIdOf(row.Id), row])).values()];
    // Rows carry the same total, counted before the limit applies, so the first is enough: 60
    // matches with a limit of 25 give 25 rows that say 60. Without rows, it is 0.
    return {
      ...nothingFor(question),
      order: orderOf(object, question.order),
      MapStringMap: rows.map((row) => readRecord(row, object)),
      totalCount: rows[0]?.total ?? 0,
    };
  }

  protected override recover(reason: unknown, question: SearchQuestion): SearchResultSet {
    logger().error(`Major Error: ${reason}`);
    return { ...nothingFor(question), error: translateWords("The device could not be searched.") };
  }
}

function nothingFor({ ObjectId }: SearchQuestion): SearchResultSet {
  return { MapStringMap: [], stringMap: [{ key: "SEARCH_OBJECT_ID", value: ObjectId }], totalCount: 0 };
}

/**
 * Reports just the most important sort field, although the query sorts by all of them. The result
 * is undefined if nothing is chosen or configured.
 */
function orderOf(object: Readonly<SearchedObject>, chosen?: ResultOrder): ResultOrder | undefined {
  const [first] = sortedFields(object, chosen);
  return first && { property: keyOfRow(first.row), direction: first.direction };
}

function readRecord(row: FoundRow, { objectDetails, fields }: Readonly<SearchedObject>): SearchResult {
  // The position counts shown fields alone: in the order shown, searched, shown, the last one
  // reads value1. A field that the statement had to skip still uses up its number, and its value
  // is undefined.
  const shown = fields.filter(isShown).map((field, at): ResultValue => {
    const key = keyOfRow(field);
    // The object's own name leads to the found record itself, for which the statement has no
    // record column.
    const record = key === objectDetails.objectNameField ? row.Id : row[`record${at}`];
    return {
      key,
      type: packageField(field, "Display_Type__c") || displayType(field),
      value: row[`value${at}`],
      ...(record ? { value1: String(record) } : {}),
    };
  });
  return {
    id: row.Id,
    valueMap: [
      { key: "Id", value: row.Id },
      ...shown,
      { key: "isRecordInConflict", value: ["conflict", "error"].includes(row.conflict ?? "") },
    ],
  };
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxsearchdelivery.operations").Class(
  "GetSearchResults",
  GetSearchResults,
);
