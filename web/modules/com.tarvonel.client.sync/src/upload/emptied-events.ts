import { packageName } from "#lib/utils";
import { SyncData } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import {
  fieldOf,
  packageEvent,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/fields/event-fields";
import { EMPTIED } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import { tellOfLoss } from "../sync-step/closed-fields.ts";
import { describeOf, readRecords, type SyncRecord } from "../sync-step/described-records.ts";
import type { ObjectRequest } from "../sync-step/record-downloads.ts";
import type { SyncStep } from "../sync-step.ts";

/** Reads new appointments as the technician has planned them, by their object, before the server's versions replace them. */
export async function readPlannedEvents(step: SyncStep, inserted: readonly ObjectRequest[]) {
  const events = inserted.filter(({ value }) => ["Event", packageEvent()].includes(value));
  const planned = events.map(async ({ value, values }) => {
    return { objectName: value, rows: await readRecords<SyncRecord>(step, value, values) };
  });
  return Promise.all(planned);
}

/**
 * Tells the technician which fields of a new appointment have come back empty. Its owner, its record and its subject may be
 * read-only for technicians. Often the office's own code fills them in. If not, the appointment will leave the calendar, or be
 * shown there without a text.
 */
export async function tellOfEmptiedEvents(
  step: SyncStep,
  planned: Awaited<ReturnType<typeof readPlannedEvents>>,
  received: readonly SyncRecord[],
): Promise<void> {
  for (const { objectName, rows } of planned) {
    const subject = objectName === "Event" ? "Subject" : "Name";
    const names = [packageName("Technician__c"), fieldOf(objectName, "WhatId"), subject];
    for (const row of rows) {
      const record = received.find(({ Id }) => Id === row["Id"]);
      const lost = record ? names.filter((name) => row[name] && !record[name]) : [];
      if (lost.length === 0) continue;
      const Id = String(row["Id"]);
      const newValues = { Id, ...Object.fromEntries(lost.map((name) => [name, row[name]])) };
      await SyncData.writeSyncRecords({ updateRecords: [{ Id, newValues }], isSuccessive: false, isReplay: true });
      const fields = (await describeOf(step, objectName))?.fields ?? [];
      const labels = lost.map((name) => fields.find((field) => field.name === name)?.label ?? name);
      await tellOfLoss(step, Id, `${EMPTIED} ${labels.join(", ")}`);
    }
  }
}
