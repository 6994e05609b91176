import { UIElementsCreationHelper as CreationHelper } from "#toolkit/shared/start";

interface FieldSettings {
  fieldLabel?: string;
  allowBlank?: boolean;
  [setting: string]: unknown;
}

/** Other code uses different names for some settings of the explorer's fields. */
export class UIElementsCreationHelper extends CreationHelper {
  override doCreate(name: string, { fieldLabel, allowBlank, ...settings }: FieldSettings = {}): object {
    const label = fieldLabel === undefined ? {} : { label: fieldLabel };
    const required = allowBlank === undefined ? {} : { required: !allowBlank };
    return super.doCreate(name, { ...label, ...required, ...settings });
  }
}
