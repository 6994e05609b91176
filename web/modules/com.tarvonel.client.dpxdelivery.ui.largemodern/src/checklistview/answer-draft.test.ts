/*
 * Runs AnswerDraft on a started test device to show whose draft is whose: answers belong to the
 * order until a save gives the checklist an id, and to that id from then on.
 */
import { beforeAll, expect, it } from "vitest";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { AnswerDraft } from "./answer-draft.ts";

const { device } = await startDevice();

beforeAll(() => device.open());

/** Opens a checklist for an order, or a new one if there is no id. */
function open(targetId?: string) {
  const additionalInfo: { targetId?: string; savedId?: string } = { targetId };
  const engine = { additionalInfo, processId: "safety", getSourceRecordId: () => "order" };
  return { additionalInfo, draft: new AnswerDraft(engine as unknown as DeliveryEngineImpl) };
}

it("keeps what was answered with its own checklist, also where two technicians have begun one each", async () => {
  const { additionalInfo, draft } = open();
  draft.write(() => ({ Q1: "Yes" }));
  await expect.poll(() => open().draft.read()).toEqual({ Q1: "Yes" });
  // Has to come before the next write, which moves the draft to its new owner. Later, it would no
  // longer reach the answers kept under the order.
  draft.forget(); // as after a save
  additionalInfo.savedId = "mine";
  draft.write(() => ({ Q2: "Gloves" }));
  await expect.poll(() => open("mine").draft.read()).toEqual({ Q2: "Gloves" });
  expect([await open("theirs").draft.read(), await open().draft.read()]).toEqual([null, null]);
  draft.forget();
  await expect.poll(() => open("mine").draft.read()).toBeNull();
});
