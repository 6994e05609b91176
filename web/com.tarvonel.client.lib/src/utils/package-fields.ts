import { KLOR } from "./klor.ts";

/**
 * The managed package's own fields, by their names without the org's namespace. Each module adds those that it reads:
 *
 *     declare module "#lib/utils" {
 *       interface PackageFields {
 *         Title__c: string;
 *       }
 *     }
 *     const title = packageField(section, "Title__c");
 */
// biome-ignore lint/suspicious/noEmptyInterface: other modules add its members
export interface PackageFields {}

type FieldName = keyof PackageFields & string;

export function packageField<Name extends FieldName>(
  record: object | null | undefined,
  name: Name,
): PackageFields[Name] | undefined {
  return (record as Record<string, PackageFields[Name]> | null | undefined)?.[packageName(name)];
}

export function setPackageField<Name extends FieldName>(record: object, name: Name, value: PackageFields[Name]): void {
  (record as Record<string, unknown>)[packageName(name)] = value;
}

/** "Title__c" becomes "ZAVAZ__Title__c". */
export function packageName(name: string): string {
  return `${KLOR.OrgNamespace}__${name}`;
}

/** The same values by the full names of their fields. */
export function packageFields(values: Partial<PackageFields>): object {
  return Object.fromEntries(Object.entries(values).map(([name, value]) => [packageName(name), value]));
}
