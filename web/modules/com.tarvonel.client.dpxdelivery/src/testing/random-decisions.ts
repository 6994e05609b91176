import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import {
  DELETED,
  DELETED_WHILE_TYPING,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";
import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { DayBook } from "#modules/com.tarvonel.client.sync/src/testing/day-book";
import type { BookedDevice } from "./booked-device.ts";
import { withAnswers } from "./stored-records.ts";

const ORDER = "ZAVAZ__Service_Order__c";

/** Decides about changes that the org has rejected, as a technician might, and notes what is lost with them. */
export class RandomDecisions {
  constructor(
    private readonly device: BookedDevice,
    private readonly book: DayBook,
    private readonly chance: Chance,
  ) {}

  /** Decides about changes that the org has rejected because somebody else has changed the same. */
  decide(isLast = false): void {
    const { device } = this.device.technician;
    const stored = this.device.read();
    const { waiting } = stored;
    for (const conflict of device.read<Row<"ClientSyncConflict">>("SELECT * FROM ClientSyncConflict")) {
      const { Id, operation, error_type, error_message } = conflict;
      const name = this.device.nameOf(Id);
      const values = withAnswers({ Id, ...waiting.get(name)?.values });
      // a deleted record can't be restored, and a record that the org wants to keep can't be deleted
      const isLost = operation === "delete" || (operation === "update" && !stored.has(name));
      const isGivenUp = isLast || isLost || this.chance.happens(0.5);
      if (operation === "delete") {
        this.book.known.add(name);
        this.book.typed.forgetRecord(name); // the record comes back as it is in the org
      }
      this.device.note(
        `${isGivenUp ? "Gives up" : "Keeps"} ${name} ${operation} ${error_type} ${error_message}: ${Object.keys(values)}`,
      );
      if (isGivenUp) {
        this.book.typed.forget(name, Object.keys(values));
        if (this.book.outOfSight.has(Id)) this.#forgetFiles(Id); // they leave the device together with the order
      } else {
        for (const [field, value] of Object.entries(values)) {
          this.book.typed.keep(name, field, this.device.textOf(value));
        }
      }
      const givingUp = operation === "insert" ? "CLIENT_DELETE" : "SERVER_OVERRIDE";
      const decision = isGivenUp ? givingUp : "CLIENT_OVERRIDE";
      device.run(`UPDATE ClientSyncConflict SET override_flag = '${decision}' WHERE Id = '${Id}'`);
    }
    this.forgetGivenUp();
  }

  /** If the technician accepts that a record was deleted in the org, its new lines are lost as well. */
  forgetGivenUp(): void {
    const givenUp = `SELECT Id FROM ClientSyncConflict WHERE override_flag = 'CLIENT_DELETE'
      OR override_flag = 'SERVER_OVERRIDE' AND (error_message LIKE '${DELETED}%' OR error_message = '${DELETED_WHILE_TYPING}')`;
    for (const { Id } of this.device.technician.device.read<{ Id: string }>(givenUp)) this.giveUpNew(Id);
  }

  /**
   * With a new record, everything that was created for it is lost, even what a sync has already removed. The same applies to
   * the signature of a report.
   */
  giveUpNew(id: string, before = this.device.read()): void {
    this.book.made.delete(this.device.nameOf(id));
    this.#forgetFiles(id);
    for (const [name, row] of before) {
      const parents = [row[ORDER], row["ZAVAZ__What_Id__c"], before.waiting.get(name)?.parentId];
      if (isLocalId(row.Id) && parents.includes(id)) this.giveUpNew(row.Id, before);
    }
  }

  /** Forgets the record's files that are waiting for upload. */
  #forgetFiles(id: string): void {
    const files = `SELECT Id, name FROM SFAttachments WHERE '${id}' IN (Id, parent_id)
      UNION SELECT Id, replace(name, '.html', '.pdf') FROM QuillsheetHTML WHERE '${id}' IN (Id, record_id)
      UNION SELECT Id, replace(html_name, '.html', '.pdf') FROM QuillsheetSignature WHERE Id = '${id}'`;
    for (const { Id, name } of this.device.technician.device.read<{ Id: string; name: string }>(files)) {
      if (isLocalId(Id)) this.book.files.delete(name);
    }
  }
}
