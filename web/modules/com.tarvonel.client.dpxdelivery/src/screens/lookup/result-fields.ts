import type { DPXPageField, DPXPageLookupModel } from "../../engine.ts";

/** The configured fields of a search result, as many as there is room for; without any, its name. */
export function resultFieldsOf(
  lookup: DPXPageLookupModel,
  most: number,
): Pick<DPXPageField, "fieldName" | "fieldLabel" | "datatype" | "scale">[] {
  const objectName = lookup.getLookupObjectName();
  const { root } = lookup.getReferenceMetaModel().owner;
  const configured = lookup.getResultFieldsInfo().map(({ fieldName }) => fieldName);
  const names = configured.length > 0 ? configured.slice(0, most) : [lookup.getNameColumnName()];
  return names.map((fieldName) => {
    const { dataType: datatype = "", scale = 0 } = root.getFieldInfoFromName(objectName, fieldName) ?? {};
    return { fieldName, fieldLabel: root.getLabel(objectName, fieldName), datatype, scale };
  });
}
