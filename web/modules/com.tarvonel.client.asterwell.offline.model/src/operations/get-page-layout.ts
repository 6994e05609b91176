/*
 * Puts together what a page needs to know about an object from three sources read side by side:
 * its describe, the validation rules in the user configuration, and its layout describes.
 * Describes are stored as JSON text in tables, which readDescribes parses for both kinds. The
 * record types gathered from the layouts go into the processed describe and, if there are layouts,
 * into the answer as well.
 */
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import {
  type LayoutDescribe,
  processDescribeResult,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/describes/describe-processing";
import { listOf } from "#modules/com.tarvonel.client.offline.sal.model/src/impl/page-data";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { readOrRetry } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { readConfiguration } from "../configuration/stored-configuration.ts";
import type { ValidationRule } from "../requests.ts";

type Name = "ASTERWELL.GET_PAGELAYOUT";

/** Reads the fields of an object, its validation rules, and its record types. */
export class GetPageLayout extends Operation<Name> {
  protected override async perform({ objectName }: Ask<Name>): Promise<Answer<Name>> {
    // Only the first describe of the object is used, while all rows of the layouts are kept.
    const [[describe], dataValidationRules, layouts] = await Promise.all([
      readDescribes<ObjectDescribe>("SFObjectDescribe", "object_describe", objectName),
      readRules(objectName),
      readDescribes<LayoutDescribe>("SFObjectLayoutDescribe", "object_layout_describe", objectName),
    ]);
    // Without a describe there are no fields to process, but the rules are still returned.
    if (!describe) return { dataValidationRules };
    // an object with many record types has them spread over several rows
    const recordTypeMappings = layouts.flatMap((layout) => listOf(layout.recordTypeMappings));
    // Spreading false adds nothing, so describeLayoutResult is absent, not empty, when the object
    // has no layout rows.
    return {
      DescribeResult: processDescribeResult(describe, { recordTypeMappings }),
      dataValidationRules,
      ...(layouts.length > 0 && { describeLayoutResult: { recordTypeMappings } }),
    };
  }

  /**
   * dataValidationRules is there even after a failure, so callers can go through it without a
   * check.
   */
  protected override recover(): Answer<Name> {
    return { dataValidationRules: [] };
  }
}

async function readDescribes<Describe>(table: string, column: string, objectName: string): Promise<Describe[]> {
  // The order by rowid keeps the result steady: it decides which describe comes first and in which
  // order the record types are joined.
  const query = sql`${selectFrom<string>(table, { object_name: objectName })} ORDER BY rowid`;
  const rows = await readOrRetry<Record<string, string>>({ query });
  // Text that yields no object is replaced by an empty list, which flatMap removes, so one such
  // row doesn't put a gap in the result.
  return rows.flatMap((row) => KLOR.toObject<Describe | undefined>(row[column]!) ?? []);
}

async function readRules(objectName: string): Promise<ValidationRule[]> {
  const { dataValidationRules = [] } = await readConfiguration("user");
  // Picks the object's rules and renames their parts: { rule, lstExpressions } becomes { header,
  // details }. An entry without a rule is skipped, and one without expressions gets an empty list
  // of details.
  return dataValidationRules.flatMap(({ rule: header, lstExpressions: details = [] }) =>
    header?.objectName === objectName ? { header, details } : [],
  );
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetPageLayout", GetPageLayout);
