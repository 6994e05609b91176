import { beforeAll, expect, it } from "vitest";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { AnswerDraft } from "./answer-draft.ts";

const { device } = await startDevice();

beforeAll(() => device.open());

/** The page of a checklist for an order; without an id, of a new one. */
function open(targetId?: string) {
  const additionalInfo: { targetId?: string; savedId?: string } = { targetId };
  const engine = { additionalInfo, processId: "safety", getSourceRecordId: () => "order" };
  return { additionalInfo, draft: new AnswerDraft(engine as unknown as DeliveryEngineImpl) };
}

it("keeps what was answered with its own checklist, also where two technicians have begun one each", async () => {
  const { additionalInfo, draft } = open();
  draft.write(() => ({ Q1: "Yes" }));
  await expect.poll(() => open().draft.read()).toEqual({ Q1: "Yes" });
  draft.forget(); // it is saved
  additionalInfo.savedId = "mine";
  draft.write(() => ({ Q2: "Gloves" }));
  await expect.poll(() => open("mine").draft.read()).toEqual({ Q2: "Gloves" });
  expect([await open("theirs").draft.read(), await open().draft.read()]).toEqual([null, null]);
  draft.forget();
  await expect.poll(() => open("mine").draft.read()).toBeNull();
});
