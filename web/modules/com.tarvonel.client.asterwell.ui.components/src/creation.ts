import { UIElementsCreationHelper as CreationHelper } from "#toolkit/shared/start";

interface FieldSettings {
  fieldLabel?: string;
  allowBlank?: boolean;
  items?: unknown;
  [setting: string]: unknown;
}

/** Other code uses different names for some settings of the explorer's fields, also of those inside a panel. */
export class UIElementsCreationHelper extends CreationHelper {
  override doCreate(name: string, settings?: object | null): object {
    return super.doCreate(name, renamed({ ...settings }));
  }
}

function renamed({ fieldLabel, allowBlank, items, ...settings }: FieldSettings): object {
  const label = fieldLabel === undefined ? {} : { label: fieldLabel };
  const required = allowBlank === undefined ? {} : { required: !allowBlank };
  const inner = items ? { items: [items].flat().map((item) => (isPlain(item) ? renamed(item) : item)) } : {};
  return { ...label, ...required, ...settings, ...inner };
}

/** Whether these are settings, and not a widget that exists already. */
function isPlain(item: unknown): item is FieldSettings {
  return Object.getPrototypeOf(item ?? "") === Object.prototype;
}
