/** Gives screens what they need before the technician searches. */

import { KLOR, packageField } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { SearchDefinition } from "../dpxsearchutils/definition-format.ts";
import { readSearchDefinition } from "../dpxsearchutils/search-definition.ts";
import { getUserInfo, type UserInfo } from "../utils/colleagues.ts";
import { execQuery } from "../utils/query.ts";
import { logger } from "./logger.ts";
import type { SearchLimits } from "./requests.ts";

/** Returns the configured searches, with only the fields that screens show. */
export class GetSearchInfo extends Operation<"DPXSEARCHDELIVERY.GET_SEARCH_INFO"> {
  protected override async perform(): Promise<SearchDefinition> {
    const { lstSearchInfo, stringMap } = await readSearchDefinition();
    // The rows are filtered into new objects, so the definition that readSearchDefinition returned
    // keeps its other rows, such as those for searching and sorting.
    return {
      stringMap,
      lstSearchInfo: lstSearchInfo.map(({ searchDef, searchDetails }) => ({
        searchDef,
        searchDetails: searchDetails.map((object) => ({
          ...object,
          fields: object.fields.filter((field) => packageField(field, "Search_Object_Field_Type__c") === "Result"),
        })),
      })),
    };
  }
}

export class GetUserInfo extends Operation<"DPXSEARCHDELIVERY.GET_USERINFO"> {
  /**
   * getUserInfo has its answer at once, so this returns a plain value where the other operations
   * here return a promise.
   */
  protected override perform(): UserInfo {
    return getUserInfo();
  }
}

export class GetSearchResultLimitSettings extends Operation<"DPXSEARCHDELIVERY.GET_SEARCH_RESULT_LIMIT_SETTINGS"> {
  protected override async perform(): Promise<SearchLimits> {
    const query = sql`SELECT value FROM MobileDeviceSettings WHERE setting_id = 'IPAD019_SET001'`;
    const [setting] = await execQuery<{ value: string | null }>({ query });
    // The limit stays a text. A stored "200" gives { maxLimit: "200", defaultLimit: 25 }, and a
    // missing row or a NULL gives null. An empty text is passed on as it is, so callers must be
    // ready for it.
    return { maxLimit: setting?.value ?? null, defaultLimit: 25 };
  }

  /**
   * Gives the same answer as for an org without a limit of its own, so callers still get the
   * default of 25. The log alone tells the two cases apart.
   */
  protected override recover(reason: unknown): SearchLimits {
    logger().error(`The limit of search results could not be read: ${reason}`);
    return { maxLimit: null, defaultLimit: 25 };
  }
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxsearchdelivery.operations");
operations.Class("GetSearchInfo", GetSearchInfo);
operations.Class("GetUserInfo", GetUserInfo);
operations.Class("GetSearchResultLimitSettings", GetSearchResultLimitSettings);
