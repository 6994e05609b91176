import type { Method } from "#org/service/method";
import {
  getTemplates,
  getTranslations,
  getUserConfiguration,
  insertRecords,
  updateRecords,
} from "#org/service/methods/explorer";
import { getKlorVersion } from "#org/service/methods/get-klor-version";
import { getLookupData } from "#org/service/methods/get-lookup-data";
import { getUserInfo } from "#org/service/methods/get-user-info";

/** The methods of the product's service apart from the sync, by the name in their address. A new one is a file and a line. */
export const methods: Record<string, Method> = {
  getKLORVersion: getKlorVersion,
  getUserInfo,
  getLookupData,
  getUserConfiguration,
  getTranslations,
  getTemplates,
  insertRecords,
  updateRecords,
};
