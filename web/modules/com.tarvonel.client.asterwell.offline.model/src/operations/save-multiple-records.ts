/*
 * Writes several records in one request through `store`, the step with which a single save ends.
 */
import { KLOR } from "#lib/utils";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import { SyncData } from "../edits/sync-data.ts";
import { SavingOperation } from "../explorer-operation.ts";
import { store } from "./save-record.ts";

type Name = "ASTERWELL.SAVE_MULTIPLE_RECORDS";

/** Stores records as they are, without checking the rules. */
export class SaveMultipleRecords extends SavingOperation<Name> {
  protected override async perform({ records, ...common }: Ask<Name>): Promise<undefined> {
    // Every record gets a turn of its own. If one fails, the request fails as well, but the others
    // still go on.
    await Promise.all(records.map((record) => SyncData.inTurn((write) => store({ ...common, record }, write))));
    return undefined;
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class(
  "SaveMultipleRecords",
  SaveMultipleRecords,
);
