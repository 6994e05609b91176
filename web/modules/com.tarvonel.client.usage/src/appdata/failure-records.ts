import type { RequestState } from "#modules/com.tarvonel.client.sync/src/api";

/** Failed requests without the rows of progress screens: those contain references back to the screen. */
export function failureRecords(failures: RequestState[] = []): object[] {
  return failures.map(({ logStoreRecord, ...record }) => record);
}
