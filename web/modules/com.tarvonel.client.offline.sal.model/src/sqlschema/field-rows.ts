/*
 * Turns an object's describe into one row per field, in the describe's order. Missing properties
 * become empty texts, "false" or 0, so no column is left undefined. Numbers are consecutive: three
 * fields from 10 get 10 to 12, and further rows must start at 13.
 */
import type { Row } from "../tables.ts";
import type { ObjectDescribe } from "../utils/meta-data/describes.ts";

/** The fields of a described object as rows of `SFObjectField`, numbered from the given number. */
export function fieldRows(
  objectName: string,
  describe: ObjectDescribe | null,
  firstNumber: number,
): Row<"SFObjectField">[] {
  // Without a describe there are no rows.
  const fields = (describe?.fields ?? []) as unknown as Record<string, unknown>[];
  return fields.map((field, index) => {
    // Only the last target is kept: ["Account", "Contact"] gives "Contact".
    const reference = (field["referenceTo"] as string[] | undefined)?.at(-1) ?? "";
    const text = (name: string) => String(field[name] ?? "");
    const flag = (name: string) => text(name) as "true" | "false" | "";
    // Unlike `flag`, turns a missing value into "false", and even the text "true".
    const isSet = (name: string) => (field[name] === true ? "true" : "false");
    return {
      local_id: firstNumber + index,
      object_api_name: objectName,
      api_name: text("name"),
      label: text("label"),
      precision: Number(field["precision"] ?? 0),
      scale: Number(field["scale"] ?? 0),
      length: Number(field["length"] ?? 0),
      type: text("type") || text("dataType"),
      reference_to: reference,
      nillable: flag("nillable"),
      unique: isSet("unique"),
      restricted_picklist: isSet("restrictedPicklist"),
      calculated: flag("calculated"),
      defaulted_on_create: flag("defaultedOnCreate"),
      name_field: flag("nameField"),
      relationship_name: text("relationshipName"),
      dependent_picklist: reference ? "true" : "false",
      controler_field: "",
    };
  });
}
