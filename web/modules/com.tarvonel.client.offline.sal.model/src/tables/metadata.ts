import { flag, integer, key, table, text } from "./table.ts";

/** What the device knows about the CRM's objects. */
export const metadataTables = {
  /** Needed for every object that is shown, looked up, referred to, saved, uploaded or purged. */
  SFObjectDescribe: table("config", {
    object_name: key,
    /** The CRM's whole describe, as JSON. */
    object_describe: text,
    /** Prefixes of a real org may differ by case alone: compare them with `COLLATE BINARY`. */
    key_prefix: text,
    label: text,
  }),

  /**
   * The choices that each record type allows. An object has a row for every three record types, so its rows have to be
   * put together.
   */
  SFObjectLayoutDescribe: table("config", { object_name: text, object_layout_describe: text }),

  /** The fields of all describes, as rows. */
  SFObjectField: table(
    "config",
    {
      /** Renumbered by every rebuild, so not unique. */
      local_id: integer,
      object_api_name: text,
      api_name: text,
      label: text,
      type: text,
      precision: integer,
      scale: integer,
      length: integer,
      reference_to: text,
      nillable: flag,
      unique: flag,
      restricted_picklist: flag,
      calculated: flag,
      defaulted_on_create: flag,
      name_field: flag,
      relationship_name: text,
      /** Despite its name, "true" if the field refers to an object. */
      dependent_picklist: flag,
      controler_field: text,
    },
    { indexes: ["object_api_name"] },
  ),

  /** Names of records that others refer to; the records themselves need not be on the device. */
  SFRecordName: table("device", { Id: key, Name: text }),

  /** The objects of the installed base. */
  InstallBaseObject: table("once", { Object_Name: key }),
};
