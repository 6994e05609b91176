import type { RequestState } from "#modules/com.tarvonel.client.sync/src/api";

/** Failed requests without the list records of progress screens, which lead back into the screen. */
export function failureRecords(failures: RequestState[] = []): object[] {
  return failures.map(({ logStoreRecord, ...record }) => record);
}
