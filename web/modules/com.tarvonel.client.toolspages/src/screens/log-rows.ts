import type { Event } from "#lib/api";
import type { RequestState } from "#modules/com.tarvonel.client.sync/src/api";
import { translate } from "#toolkit/core/texts";
import type { Model } from "#toolkit/toolkit";

/** Writes a request's result and time into its row. Screens that list the requests of a sync give each of them a row. */
export function completeLogRow({ data: request }: Event<RequestState>): void {
  const row = request?.["logStoreRecord"] as Model | undefined;
  if (!request || !row) return;
  const outcome = request.error ? translate("IPAD022_TAG003", "Error") : translate("IPAD022_TAG004", "Completed");
  row.set("status", `${outcome} (${Date.now() - request.startDate.getTime()} ms)`);
  for (const name of ["request", "result"]) if (request[name]) row.set(name, request[name]);
  row.commit();
}
