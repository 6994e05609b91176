/*
 * Checks when storing a typed reading records a conflict with a value that arrived in the
 * meantime. Requests on the event bus are answered by the real find and update operations, working
 * on a test device that the cases share. Each case reads the attributes, changes the stored ones
 * behind the screen's back, then types 6 over the first reading and stores it.
 */
import { beforeAll, expect, it, vi } from "vitest";
import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import {
  FindTechnicalAttributeTemplateForIB,
  UpdateTechnicalAttributeTemplateForIB,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/operations/technical-attributes";
import { ask } from "#modules/com.tarvonel.client.mvc/src/testing/ask";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import type { IBNode } from "../ibtree/node.ts";
import { AttributeChanges } from "./attribute-changes.ts";
import { readAttributes } from "./stored-attributes.ts";

const INSTANCE = "ZAVAZ__SM_IB_Attributes_Template_Instance__c";
const machine = { id: "a0I000000000004EAA" } as IBNode;
const { device } = await startDevice();

beforeAll(async () => {
  vi.stubGlobal("parent", { KLOR });
  await device.open();
  await device.readMetadata();
  const operations = {
    "ASTERWELL.FIND_TA_TEMPLATE_FOR_SELECTD_IB": FindTechnicalAttributeTemplateForIB,
    "ASTERWELL.UPDATE_TA_TEMPLATE_FOR_SELECTD_IB": UpdateTechnicalAttributeTemplateForIB,
  };
  // The save operation for a first instance isn't bound, so the machine must already have
  // attributes of its own.
  for (const [name, operation] of Object.entries(operations)) {
    EventBus.getInstance().bind(name, ({ data }: Event) => {
      const { request, responder } = data as { request: never; responder: { result(): void; fault(): void } };
      ask(operation as typeof FindTechnicalAttributeTemplateForIB, request).then(responder.result, responder.fault);
    });
  }
});

it.each([
  { reading: "the same reading", at: 0, theirs: 7, isAsked: true },
  { reading: "the same reading to the same value", at: 0, theirs: 6, isAsked: false },
  { reading: "another reading", at: 1, theirs: 7, isAsked: false },
])("asks only if a sync has changed the reading that is typed over: $reading", async ({ at, theirs, isAsked }) => {
  // Conflicts left by an earlier case would be counted as well.
  device.run("DELETE FROM ClientSyncConflict");
  const { payload } = (await readAttributes(machine))!;
  // A second read gives separate objects, so that changing these leaves the values on the screen
  // as they were.
  const stored = (await readAttributes(machine))!;
  const readingsOf = ({ fields }: typeof payload) => fields.flatMap(({ technicalAttributes }) => technicalAttributes);
  const changes = new AttributeChanges(machine);
  readingsOf(stored.payload)[at]!.defaultValue = theirs;
  const brought = {
    ZAVAZ__SM_Attr_Payload__c: JSON.stringify(stored.payload),
    LastModifiedDate: `2027-01-01 08:00:0${theirs}`,
  };
  // Must run before `store`, which reads the stored values again and compares them with what was
  // typed over.
  device.run(update<string>(INSTANCE, brought, { Id: stored.row.IBAttributeInstanceId! }));
  changes.add(readingsOf(payload)[0]!, 6, payload.fields);
  await changes.store();
  expect(device.read("SELECT Id FROM ClientSyncConflict")).toHaveLength(isAsked ? 1 : 0);
  const now = readingsOf((await readAttributes(machine))!.payload).map(({ defaultValue }) => defaultValue);
  // The typed 6 is stored even where a conflict is recorded. With `at` 1, the other reading must
  // keep its 7, which shows that the whole payload isn't overwritten with the screen's.
  expect([now[0], now[at]]).toEqual([6, at === 0 ? 6 : theirs]);
});
