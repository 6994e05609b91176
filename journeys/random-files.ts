/*
 * Does one random task with files per call: gets an order signed, deletes a photo or takes one.
 * Each task is tried without letting a failure stop the day, and then the device's own tables are
 * read to see what really happened. The shared day book is changed to match, so that its list of
 * files can be compared with the org's in the evening.
 */
import type { RandomWork } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/random-work";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import {
  AttachFile,
  DeleteAttachments,
  ListAttachments,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { DocumentUtils } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils";
import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { DayBook } from "#modules/com.tarvonel.client.sync/src/testing/day-book";
import { FileLine } from "#modules/com.tarvonel.client.sync/src/testing/file-line";
import { signReport } from "#modules/com.tarvonel.client.sync/src/testing/signed-report";

/** A signature changes it. */
const STATUS = "ZAVAZ__Order_Status__c";

/** Has a technician photograph something for an order, delete a photo, or get a report signed. */
export function workWithFiles(work: RandomWork, book: DayBook, chance: Chance): () => Promise<void> {
  const { device } = work.technician;
  const line = new FileLine(device);
  // The original is bound first, because the replacement calls it. The line has to be connected
  // anew each time a page opens.
  const openPage = device.openPage.bind(device);
  device.openPage = () => {
    openPage();
    line.connect();
  };
  let count = 0;
  const isStored = (name: string) => device.read(`SELECT Id FROM SFAttachments WHERE name = '${name}'`).length > 0;
  const sign = async (recordId: string) => {
    // reports are named by the second of their signature, so an order gets only one, on whatever device
    if (book.signed.has(work.nameOf(recordId))) return;
    // Claimed before the first wait, so that no other device signs the same order meanwhile. The
    // claim is withdrawn below if no report appears.
    book.signed.add(work.nameOf(recordId));
    const names = () => device.read<{ name: string }>("SELECT name FROM QuillsheetHTML").map(({ name }) => name);
    const readStatus = () => {
      const [order] = device.read<{ status: string }>(
        `SELECT ${STATUS} AS status FROM ZAVAZ__Service_Order__c WHERE Id = '${recordId}'`,
      );
      return order?.status ?? "";
    };
    // The new report is found as the name that wasn't there before.
    const [before, statusBefore] = [names(), readStatus()];
    await new DocumentUtils().clearOrphanSignatures(); // the page does this when it opens
    // Settling never throws; after a success, `reason` is simply undefined.
    const [{ status, reason }] = (await Promise.allSettled([signReport(recordId)])) as [PromiseRejectedResult];
    const [name] = names().filter((each) => !before.includes(each));
    if (name) {
      // The device stores the report as HTML, but the book expects a PDF: "WO_1.html" is noted as
      // "WO_1.pdf".
      book.files.add(name.replace(/html$/, "pdf"));
      book.typed.forget(work.nameOf(recordId), [STATUS]);
      book.typed.replace(work.nameOf(recordId), STATUS, statusBefore, readStatus());
    } else book.signed.delete(work.nameOf(recordId));
    work.note(`The customer signs for ${recordId}: ${name ?? status} ${reason ?? ""}`);
  };
  // With photos to delete, about 30 of 100 calls sign, 28 delete (0.7 × 0.4) and 42 take a photo;
  // without any, the last share is 70.
  return async () => {
    const { Id: recordId } = chance.one(device.read<{ Id: string }>("SELECT Id FROM ZAVAZ__Service_Order__c"));
    if (chance.happens(0.3)) return sign(recordId);
    // Only files that the book lists may be deleted, so other attachments stay untouched.
    const own = (await ask(ListAttachments, { recordId }))?.filter(({ name }) => book.files.has(name ?? "")) ?? [];
    if (own.length > 0 && chance.happens(0.4)) {
      const file = chance.one(own);
      await Promise.allSettled([ask(DeleteAttachments, { recordId, data: [file] })]);
      if (!isStored(file.name!)) book.files.delete(file.name!);
      work.note(`Deletes ${file.name} of ${recordId}${isStored(file.name!) ? " in vain" : ""}`);
      return;
    }
    // The device's name and a running count keep names apart, as in "tablet 1.jpg" and "phone
    // 1.jpg".
    const name = `${device.name} ${++count}.jpg`;
    device.files.picked = { name, content: name };
    await Promise.allSettled([ask(AttachFile, { recordId })]);
    if (isStored(name)) book.files.add(name);
    work.note(`Takes ${name} of ${recordId}${isStored(name) ? "" : " in vain"}`);
  };
}
