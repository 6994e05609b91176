import type { DetailedConflict } from "#modules/com.tarvonel.client.sync/src/utils/conflicts";
import { translate } from "#toolkit/core/texts";
import { KLORModel } from "#toolkit/shared/data";
import type { Row } from "#toolkit/toolkit";

export type { DetailedConflict };

/**
 * Whether the conflict is about a photo or a report. Such a conflict is listed under its record's name, which stays even if the
 * file is deleted.
 */
export function isFile({ parent_id }: DetailedConflict): boolean {
  return Boolean(parent_id);
}

/** A record whose change the server has refused. */
export class Conflicts extends KLORModel {
  static override readonly fields = [
    "Id",
    "parent_id",
    "operation",
    "error_type",
    "local_id",
    "override_flag",
    "object_name",
    "nameValue",
    "label",
    "detailId",
    "error_message",
    { name: "displayValue", convert: (_value: unknown, row: Row) => nameToShow(row["nameValue"]) },
    { name: "overrideGroup", convert: (_value: unknown, row: Row) => groupOf(row["override_flag"]) },
  ];
}

/** The heading for conflicts that are decided, or still undecided. */
function groupOf(resolution: unknown): string {
  return resolution
    ? translate("IPAD006_TAG182", "Resolution Selected")
    : translate("IPAD006_TAG181", "Resolution Needed");
}

/** The name of a record, or a text in its place if the org hasn't numbered the record yet, or if the record is gone. */
export function nameToShow(name: unknown): string {
  if (name === false) return translate("DPX002_TAG244", "--None--");
  return String(name || translate("IPAD022_TAG011", "New Record"));
}
