import { setTimeout as wait } from "node:timers/promises";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { KLOR } from "#lib/utils";
import type { AbstractClient, Command } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { insertInto } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { type Org, startOrg } from "#org/org";
import { SyncDevice } from "../testing/sync-device.ts";

const ORDER = "a0W000000000001EAA";
const FILES = "/services/data/v20.0/sobjects";

let org: Org;
let device: SyncDevice;
/** By path. */
let files: Map<string, string>;
/** Exchanges about files until the connection breaks, and whether the server still gets the last one. */
let cut: { after: number; isAnswerLost: boolean } | undefined;

beforeAll(async () => {
  org = await startOrg();
  device = await SyncDevice.start(org);
  files = new Map();
  carryFiles();
  const opened = device.hears("SYNC_FINISHED_INITIALIZING");
  const carried = heard("SYNC_ATTACHMENTS_STOPPED");
  device.synchronizer.run();
  await opened;
  await carried;
});
afterAll(async () => {
  device.stop();
  await org.stop();
});
beforeEach(() => {
  cut = undefined;
  KLOR.getClient().addApplicationParameter("klor-mobile", "false");
});

function heard(name: string): Promise<unknown> {
  return new Promise((resolve) => device.manager.bind(name, resolve));
}

/** Gives the test device files, and a line to the org that can break while one is on its way. */
function carryFiles(): void {
  const Device = KLOR.getClass("com.tarvonel.client.nativeservice.Client") as unknown as typeof AbstractClient;
  const client = class extends Device {
    static override execute(command: Command): void {
      const work = WORK[command.type]?.(command.parameters as Record<string, string>);
      if (!work) return void Device.execute(command);
      const answer = (response: object) => command.callback?.handler.call(command.callback.context, response as never);
      work.then(
        (data) => answer({ success: true, data }),
        (error: Error) => answer({ success: false, data: error.message }),
      );
    }
  };
  KLOR.Package("com.tarvonel.client.nativeservice").Class("Client", client);
}

const WORK: Record<string, (parameters: Record<string, string>) => Promise<unknown>> = {
  FILE: async ({ operation, file = "", targetPath, targetFile }) => {
    const content = files.get(file);
    if (content === undefined) throw new Error("File Not Found");
    if (operation === "COPY") files.set(`${targetPath}/${targetFile}`, content);
    if (operation === "DELETE") files.delete(file);
    return operation === "INFO" ? JSON.stringify({ FileSizeInBytes: content.length }) : "true";
  },
  UPLOAD: async ({ parentId, file = "", name }) => {
    const Body = btoa(files.get(file)!);
    const upload = { ParentId: parentId, Name: name, Body };
    return exchange(async () => (await device.technician.post(`${FILES}/Attachment`, upload)).body);
  },
  DOWNLOAD: ({ sourceObject, recordId, file }) =>
    exchange(async () => {
      const { status, body } = await device.technician.get<string>(`${FILES}/${sourceObject}/${recordId}/Body`);
      if (status !== 200) throw new Error(`${status}`);
      files.set(`{DownloadDirectory}/${file}`, String(body));
      return "stored";
    }),
};

async function exchange<Reply>(ask: () => Promise<Reply>): Promise<Reply> {
  if (!device.isConnected) throw new Error("No connection");
  if (!cut || cut.after-- > 0) return ask();
  if (cut.isAnswerLost) await ask();
  cut = undefined;
  device.isConnected = false;
  void wait(50).then(() => {
    device.isConnected = true;
  });
  throw new Error("No answer");
}

async function sync(): Promise<void> {
  const carried = heard("SYNC_ATTACHMENTS_STOPPED");
  device.manager.startSync({ type: "ONECALLSYNC" });
  await carried;
}

/** As the technician does: the file first, then its row, then the note that it has to go up. */
function photograph(id: string, name: string, content: string): void {
  const file_path = `{UploadDirectory}/${id}.jpg`;
  const Id = `attach_local_${id}`;
  files.set(file_path, content);
  device.run(insertInto("SFAttachments", { Id, parent_id: ORDER, name, file_path, downloaded: "true" }));
  device.run(insertInto("ClientSyncLog", { Id, parent_id: ORDER, record_type: "attachment", operation: "insert" }));
}

async function onServer(name: string): Promise<string[]> {
  const query = `SELECT Id FROM Attachment WHERE Name = '${name}' ORDER BY CreatedDate`;
  const { body } = await device.technician.get<{ records: { Id: string }[] }>(
    `/services/data/v35.0/query?q=${encodeURIComponent(query)}`,
  );
  const contents = body.records.map(({ Id }) => device.technician.get<string>(`${FILES}/Attachment/${Id}/Body`));
  return (await Promise.all(contents)).map((answer) => String(answer.body));
}

it("brings the server's files, those of documents too, and notes them", () => {
  const rows = device.read<{ file_path: string; downloaded: string }>(
    "SELECT file_path, downloaded FROM SFAttachments",
  );
  expect(rows.length).toBeGreaterThan(3);
  expect(rows.filter(({ file_path, downloaded }) => downloaded !== "true" || !files.has(file_path))).toEqual([]);
  expect([...files.keys()].filter((path) => path.endsWith("_LOGO.png"))).toHaveLength(1);
});

it.each(Array.from({ length: 10 }, (_, after) => [after, after % 2 === 0] as const))(
  "brings each photo to the server once when exchange %i breaks off (its answer only: %s)",
  async (after, isAnswerLost) => {
    const name = `visit ${after}.jpg`; // cameras give the same name to many
    const contents = ["a", "bb", "ccc", "dddd"].map((text) => text + after);
    contents.forEach((content, index) => {
      photograph(`${after}${index}`, name, content);
    });
    cut = { after, isAnswerLost };
    await sync();
    await sync(); // what was given up goes with the next one
    expect((await onServer(name)).toSorted()).toEqual(contents.toSorted());
    const rows = device.read<{ Id: string; file_path: string }>(`SELECT * FROM SFAttachments WHERE name = '${name}'`);
    expect(rows.map(({ file_path }) => files.get(file_path)).toSorted()).toEqual(contents.toSorted());
    expect(rows.filter(({ Id }) => Id.includes("local"))).toEqual([]);
    expect(device.read("SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSyncConflict")).toEqual([]);
  },
);

it("fetches a changed file again, at a tap where the device doesn't do it by itself", async () => {
  KLOR.getClient().addApplicationParameter("klor-mobile", "true");
  const [{ Id, path }] = device.read<{ Id: string; path: string }>(
    "SELECT Id, file_path AS path FROM SFAttachments LIMIT 1",
  ) as [{ Id: string; path: string }];
  files.set(path, "old");
  device.run(`UPDATE SFAttachments SET last_modified_date = '2020-01-01 00:00:00' WHERE Id = '${Id}'`);
  const state = () => device.read(`SELECT downloaded FROM SFAttachments WHERE Id = '${Id}'`)[0];
  photograph("last", "last.jpg", "x"); // so that there is something to do
  await sync();
  expect([state(), files.get(path)]).toEqual([{ downloaded: "false" }, "old"]);

  device.manager.downloadAttachmentOnDemand(Id);
  await expect.poll(() => device.manager.downloadAttachmentOnDemandStatus(Id)).toBe("");
  expect(state()).toEqual({ downloaded: "true" });
  expect(files.get(path)).not.toBe("old");
});
