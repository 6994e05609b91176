/** Translates the names of the managed package's objects and fields into those that they have in the org. */
import { KLOR } from "#lib/utils/klor";

declare module "#lib/utils/klor" {
  interface Klor {
    /** "Service_Order" becomes "ZAVAZ__Service_Order__c". */
    getCustomFieldName(name: string): string;
    getCustomObjectName(name: string): string;
    getCustomRelationName(name: string): string;
    getTempTableName(name: string): string;
    /** Opens an address, through the surrounding page if there is one. */
    navigateToCheckExternal(url: string, isNewRecord?: boolean): void;
  }
}

const customName = (name: string) => `${KLOR.OrgNamespace}__${name}__c`;

Object.assign(KLOR, {
  getCustomFieldName: customName,
  getCustomObjectName: customName,
  getCustomRelationName: (name: string) => `${KLOR.OrgNamespace}__${name}__r`,
  getTempTableName: (name: string) => `TEMP__${name}`,
  navigateToCheckExternal(url: string, isNewRecord?: boolean) {
    const { navigateTo } = globalThis as { navigateTo?: (url: string, isNewRecord?: boolean) => void };
    if (navigateTo) navigateTo(url, isNewRecord);
    else KLOR.navigateTo(url);
  },
});
