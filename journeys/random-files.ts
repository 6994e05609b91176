import type { RandomWork } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/random-work";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import {
  AttachFile,
  DeleteAttachments,
  ListAttachments,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { DayBook } from "#modules/com.tarvonel.client.sync/src/testing/day-book";
import { FileLine } from "#modules/com.tarvonel.client.sync/src/testing/file-line";

/** Lets a technician take a photo of an order, or delete one again. */
export function workWithFiles(work: RandomWork, book: DayBook, chance: Chance): () => Promise<void> {
  const { device } = work.technician;
  const line = new FileLine(device);
  const openPage = device.openPage.bind(device);
  device.openPage = () => {
    openPage();
    line.connect();
  };
  let count = 0;
  const isStored = (name: string) => device.read(`SELECT Id FROM SFAttachments WHERE name = '${name}'`).length > 0;
  return async () => {
    const { Id: recordId } = chance.one(device.read<{ Id: string }>("SELECT Id FROM ZAVAZ__Service_Order__c"));
    const own = (await ask(ListAttachments, { recordId }))?.filter(({ name }) => book.photos.has(name ?? "")) ?? [];
    if (own.length > 0 && chance.happens(0.4)) {
      const file = chance.one(own);
      await Promise.allSettled([ask(DeleteAttachments, { recordId, data: [file] })]);
      if (!isStored(file.name!)) book.photos.delete(file.name!);
      work.note(`Deletes ${file.name} of ${recordId}${isStored(file.name!) ? " in vain" : ""}`);
      return;
    }
    const name = `${device.name} ${++count}.jpg`;
    device.files.picked = { name, content: name };
    await Promise.allSettled([ask(AttachFile, { recordId })]);
    if (isStored(name)) book.photos.add(name);
    work.note(`Takes ${name} of ${recordId}${isStored(name) ? "" : " in vain"}`);
  };
}
