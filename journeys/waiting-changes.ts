import type { Page } from "playwright-core";

/** The changes that wait for the next sync: the record, the operation, and the fields. */
export async function waitingChanges(page: Page): Promise<[id: string, operation: string, ...fields: string[]][]> {
  const rows = await page.evaluate(() =>
    com.tarvonel.client.offline.sal.model.utils.execQuery({ query: "SELECT * FROM ClientSyncLog ORDER BY Id" }),
  );
  return rows.map(({ Id, operation, record_type, new_values }) => [
    String(Id).replace(/_local_.*/, " new"),
    `${operation} ${record_type}`,
    ...Object.keys(JSON.parse(String(new_values) || "{}")).filter((name) => name !== "Id"),
  ]);
}
