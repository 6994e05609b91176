import { table, text } from "./table.ts";

export const settingsTables = {
  /** Translated texts. Those of the module "COMMON" belong to every dictionary. */
  MobileDeviceTags: table("config", { module_id: text, tag_id: text, value: text }),

  MobileDeviceSettings: table("config", { setting_id: text, value: text }),

  /** The explorer's configuration as JSON, several rows of one type. Only "user" comes from the server. */
  Configuration: table("config", { Type: text, Key: text, Value: text }),

  Translations: table("config", { Key: text, Text: text }),
};
