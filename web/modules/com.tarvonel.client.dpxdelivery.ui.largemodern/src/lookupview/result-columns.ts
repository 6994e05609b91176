import type { DPXPageLookupModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { translate } from "#modules/com.tarvonel.client.dpxdelivery/src/translate";
import type { Column, Component, Model } from "#toolkit/toolkit";
import { ColumnDefFactory } from "../columndeffactory.ts";

/** More don't fit on a tablet. */
const MOST = 4;

/** What the lookup is configured to show of a record; else its name. */
export function columnsOf(lookup: DPXPageLookupModel): Column[] {
  const objectName = lookup.getLookupObjectName();
  const { root } = lookup.getReferenceMetaModel().owner;
  const configured = lookup.getResultFieldsInfo().map(({ fieldName }) => fieldName);
  const names = configured.length > 0 ? configured.slice(0, MOST) : [lookup.getNameColumnName()];
  const factory = new ColumnDefFactory();
  return names.map((fieldName) => {
    const { dataType = "", scale = 0 } = root.getFieldInfoFromName(objectName, fieldName) ?? {};
    const fieldLabel = root.getLabel(objectName, fieldName);
    return factory.createColumnDefinition({ fieldName, fieldLabel, datatype: dataType, scale });
  });
}

/** The sign at the end of a row that tells more of it. */
export function infoColumn(show: (record: Model, sign: Component) => void): Column {
  return {
    cls: "x-cell-sign",
    width: 56,
    sortable: false,
    widget: {
      xtype: "klor.iconbutton",
      iconName: "fa-info",
      transparent: true,
      ariaLabel: translate("TODO", "Info"),
      handler: (sign: Component & { record: Model }) => show(sign.record, sign),
    },
  };
}
