/*
 * Starts orgs one after another on the same temporary folder to check what comes back and which
 * records then count as changed. An org stores its state before an answer goes out and once more
 * when it closes. The second test edits the demonstration data in memory between starts, as a new
 * version would.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { fullId } from "#org/crm/ids";
import { clock, passSeconds } from "#org/crm/times";
import { readData } from "#org/data-files";
import { startOrg } from "#org/org";
import { signIn } from "#org/testing/visitor";

it("goes on where it was killed, with the same sessions, records and files", async () => {
  const dataFolder = await mkdtemp(join(tmpdir(), "org-"));
  const first = await startOrg({ dataFolder });
  const technician = await signIn(first);
  const attach = (text: string) => {
    const file = { ParentId: "a0W000000000001EAA", Name: "note.txt", Body: Buffer.from(text).toString("base64") };
    return technician.post<{ id: string }>("/services/data/v60.0/sobjects/Attachment", file);
  };
  await attach("of the time before");
  first.happen("everything begins anew");
  // Neither happening stores anything itself; the answer to the next request does.
  first.happen("a customer gets a new name");
  const { body } = await attach("Hello"); // with the same id
  expect(await readFile(join(dataFolder, "org.json"), "utf8")).not.toContain(technician.refreshToken);

  // The first org still runs, so nothing was stored at closing and the second finds only what was
  // stored with the answers.
  const second = await startOrg({ dataFolder });
  const again = await technician.renewAt(second);
  expect((await again.get(`/services/data/v60.0/sobjects/Attachment/${body.id}/Body`)).body).toBe("Hello");
  expect((await again.get("/services/data/v60.0/sobjects/Account/001000000000002AAA")).body).toMatchObject({
    Name: "Harbour Clinic North",
  });
  await second.stop();
  await first.stop();
  // Closing stores the state once more, so the folder has to outlive both orgs.
  await rm(dataFolder, { recursive: true });
});

it("tells devices what a new version of the demonstration brings, but not what people have changed or deleted", async () => {
  const dataFolder = await mkdtemp(join(tmpdir(), "org-"));
  const first = await startOrg({ dataFolder });
  first.happen("a customer gets a new name");
  first.happen("a part of a machine is scrapped");
  await first.stop();
  // Without the gap, the two changes above could fall on the same moment as `since` and be found
  // by the query.
  passSeconds();
  const since = new Date(clock()).toISOString();

  type Records = Record<string, { records: Record<string, unknown>[] }>;
  const { Account, Contact } = readData<Records>("records/customers");
  const { ZAVAZ__Installed_Product__c: machines } = readData<Records>("records/products");
  const later = (id: string, values: Record<string, unknown>) => {
    const entries = [Account, Contact, machines].flatMap((group) => group!.records);
    Object.assign(entries.find(({ Id }) => Id === fullId(id))!, values);
  };
  // At the start the stored copy replaces the whole record, with its older date, so the new phone
  // number doesn't show up as news.
  later("001#2", { Phone: "+49 431 5550102" }); // the customer with the new name
  later("a0I#2", { ZAVAZ__Serial_Lot_Number__c: "2002" }); // the scrapped part
  // Nobody changed this contact in the org, so its new fingerprint dates it to the next start.
  later("003#2", { Phone: "+49 431 5550112" });
  Contact!.records.push({ Id: fullId("003#7"), LastName: "Hansen" });
  const news = async () => {
    const org = await startOrg({ dataFolder });
    const office = await signIn(org, "dispatch@demo.example");
    const objects = ["Account", "Contact", "ZAVAZ__Installed_Product__c"];
    const found = objects.map((object) =>
      office.query(`SELECT Id, LastModifiedDate FROM ${object} WHERE LastModifiedDate >= ${since}`),
    );
    const rows = (await Promise.all(found)).flat();
    await org.stop();
    // A second start that dated the records anew would give later dates, and the comparison below
    // would notice.
    passSeconds();
    return rows;
  };
  const found = await news();
  expect(found.map(({ Id }) => Id)).toEqual([fullId("003#2"), fullId("003#7")]);
  expect(await news()).toEqual(found);

  await rm(join(dataFolder, "demonstration.json")); // as in folders of an org that didn't note what it has
  expect((await news()).length).toBeGreaterThan(found.length);
  await rm(dataFolder, { recursive: true });
});
