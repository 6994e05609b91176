// An org that has nothing but machines. It runs in a process of its own, since a real org takes no time from the device either.
// Its parent process sends the number of machines, and gets the org's address when they are ready.
import { json, type ScriptedOrg, type SeenRequest } from "#container/testing/scripted-org";
import { openOrg, SERVICE } from "../journeys/device.ts";
import { FIELDS, idOf, machine, OBJECT } from "./machines.ts";

const PAGE = 2000;
const RECORD = JSON.stringify({ attributes: { type: OBJECT }, ...machine(0), Id: "{Id}" });

const org = await openOrg();
process.on("message", (machines: number) => {
  answerWith(org, machines);
  process.send!(org.address);
});

/** Prepares all answers, so that the org does no work of its own when it is asked. */
function answerWith(org: ScriptedOrg, records: number): void {
  const user = { UserId: "0051", UserLogin: "tech@demo.example", KlorProfileId: "a1G1", UserSessionId: "access-1" };
  org.answers.set(`${SERVICE}/getUserInfo`, json(200, user));
  org.answers.set(`/services/data/v24.0/sobjects/${OBJECT}/describe`, json(200, describe()));
  org.answers.set(`${SERVICE}/MetaSyncRequest`, (response, { body }) => {
    const { value } = JSON.parse(body) as { value?: string };
    const objects = value === "CONFIGURATION" ? [{ key: "OBJECTS", values: [OBJECT] }] : [];
    json(200, {
      values: ["a1G1"],
      valueMap: [{ key: "TABLES", values: [] }, ...objects, { key: "CALL_BACK", value: "false" }],
    })(response, never);
  });
  org.answers.set(`${SERVICE}/DataSyncRequest`, (response, { body }) => {
    json(200, { valueMap: entriesFor(JSON.parse(body), records) })(response, never);
  });
}

const never = undefined as unknown as SeenRequest;

interface Asked {
  eventName: string;
  valueMap: { key: string; value?: string; values?: string[] }[];
}

function entriesFor({ eventName, valueMap }: Asked, records: number): object[] {
  if (eventName === "TX_FETCH") return [{ values: valueMap[0]!.values!.map((Id) => RECORD.replace("{Id}", Id)) }];
  if (eventName !== "DOWNLOAD_CREITERIA_SYNC") return [{ key: "LAST_SYNC", value: "2026-01-05 09:00:00" }];

  const place = valueMap.find(({ key }) => key === "LAST_INDEX")?.value;
  const first = Number(place ?? 0);
  const next = place === undefined ? 0 : first + PAGE;
  const ids = Array.from({ length: Math.min(PAGE, records - first) }, (_, at) => ({ Id: idOf(first + at) }));
  const listed = { key: "Object_Name", value: OBJECT, valueMap: [{ key: "Fields", value: JSON.stringify(ids) }] };
  return [
    place === undefined ? { key: "DOWNLOAD_CRITERIA_OBJECTS", values: [OBJECT] } : listed,
    { key: "CALL_BACK", value: String(next < records) },
    { key: "LAST_INDEX", value: String(next) },
  ];
}

function describe(): object {
  const fields = ["Id", ...FIELDS].map((name) => ({ name, label: name, type: name === "Id" ? "id" : "string" }));
  return { name: OBJECT, label: "Machine", keyPrefix: "a0M", fields, recordTypeInfos: [] };
}
