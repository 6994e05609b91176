import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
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
  first.happen("a customer gets a new name");
  const { body } = await attach("Hello"); // with the same id
  expect(await readFile(join(dataFolder, "org.json"), "utf8")).not.toContain(technician.refreshToken);

  const second = await startOrg({ dataFolder });
  const again = await technician.renewAt(second);
  expect((await again.get(`/services/data/v60.0/sobjects/Attachment/${body.id}/Body`)).body).toBe("Hello");
  expect((await again.get("/services/data/v60.0/sobjects/Account/001000000000002AAA")).body).toMatchObject({
    Name: "Harbour Clinic North",
  });
  await second.stop();
  await first.stop();
  await rm(dataFolder, { recursive: true });
});
