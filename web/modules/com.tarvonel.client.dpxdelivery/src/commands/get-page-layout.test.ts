/*
 * Sends page layout requests through a real engine to a test device and checks which layout comes
 * back. One engine and one device serve all tests, and the tests write to the device's tables
 * without restoring them. The order therefore matters: the first test needs the stored checklist
 * as it was delivered, while later ones overwrite its layout text. Where a page model is built
 * from an answer, it shows that the layout can be used and not only read.
 */
import { beforeAll, expect, it } from "vitest";
import { type Answer, type Ask, request } from "#modules/com.tarvonel.client.mvc/src/api";
import { update } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { startDevice } from "#modules/com.tarvonel.client.sync/src/testing/start-device";
import { DeliveryEngineImpl, DPXChecklistPageMetaModel, type DPXPageField, type DPXPageSection } from "../engine.ts";
import { loadModules } from "../testing/modules.ts";

type Layout = Exclude<Answer<"DPXDELIVERY.GET_PAGELAYOUT">, { error: unknown }>;

const ORDER = "a0W000000000001EAA";
/** The technician left it on the second of its three sections. */
const CHECKLIST = "a5C000000000001EAA";

loadModules();
const engine = new DeliveryEngineImpl();
await engine.initAsync({ handler: () => undefined });
const { device } = await startDevice();

beforeAll(async () => {
  await device.open();
  await device.readMetadata();
});

/**
 * Asks for the order's layout unless the question brings its own `recordId`, which wins because it
 * is spread last. The cast drops the error variant, since failures arrive as rejections.
 */
function layoutFor(question: Ask<"DPXDELIVERY.GET_PAGELAYOUT">): PromiseLike<Layout> {
  return request(engine, "DPXDELIVERY.GET_PAGELAYOUT", { recordId: ORDER, ...question }) as PromiseLike<Layout>;
}

it("opens a checklist on the page that it was answered on", async () => {
  device.run("UPDATE SFProcess SET process_name = 'Renamed' WHERE process_unique_id = 'CL_SAFETY'");
  const answered = await layoutFor({ processId: "CL_SAFETY", additionalInfo: { targetId: CHECKLIST } });
  // The index counts from 0, so 1 is the second section. The title is still the stored one,
  // although the process was renamed just before.
  expect([answered.processTitle, answered.page.header.activeSectionIndex]).toEqual(["Site safety", 1]);
  const fresh = await layoutFor({ processId: "CL_SAFETY", additionalInfo: { dpwActionType: "CHECKLIST" } });
  expect([fresh.processTitle, fresh.page.header.activeSectionIndex]).toEqual(["Renamed", undefined]);
});

it("opens a checklist that was begun elsewhere, where empty lists are null", async () => {
  const [stored] = device.read<{ page: string }>(
    `SELECT ZAVAZ__ChecklistMetaJSON__c AS page FROM ZAVAZ__Checklist__c WHERE Id = '${CHECKLIST}'`,
  );
  // The layout holds JSON within JSON, hence the escaped quotes. `$&` repeats the match, so
  // `questionResponses\":[1]` becomes `questionResponses\":null,\"others\":[1]`: the list is null
  // and the text still parses.
  const withoutLists = stored!.page
    .replaceAll("[]", "null")
    .replaceAll('questionResponses\\":', '$&null,\\"others\\":');
  device.run(update("ZAVAZ__Checklist__c", { ZAVAZ__ChecklistMetaJSON__c: withoutLists }, { Id: CHECKLIST }));
  const layout = await layoutFor({ processId: "CL_SAFETY", additionalInfo: { targetId: CHECKLIST } });
  const page = new DPXChecklistPageMetaModel(layout, {}, engine);
  await page.initialize();
  expect(page.getHeaderMetaModel().getChildNode("sections")).toHaveLength(3);
});

it.each(["", "abc", "{broken"])("says so when the page of a checklist is lost: '%s'", async (text) => {
  device.run(`UPDATE ZAVAZ__Checklist__c SET ZAVAZ__ChecklistMetaJSON__c = '${text}' WHERE Id = '${CHECKLIST}'`);
  const opening = layoutFor({ processId: "CL_SAFETY", additionalInfo: { targetId: CHECKLIST } });
  await expect(opening).rejects.toThrow("Unable to parse Checklist page layout.");
});

it("makes the page on which a record's checklists are listed, a new one each time", async () => {
  const open = () => layoutFor({ additionalInfo: { dpwActionType: "CHECKLIST" } });
  // Empties the first answer's sections. If both answers shared one object, the second page would
  // have no section to read below.
  (await open()).page.header.sections.length = 0;
  const page = new DPXChecklistPageMetaModel(await open(), {}, engine);
  await page.initialize();
  const [section] = page.getHeaderMetaModel().getChildNode("sections") as DPXPageSection[];
  const fields = section!.getChildNode("fields") as DPXPageField[];
  expect(fields.map(({ datatype, fieldName }) => [datatype, fieldName])).toEqual([["list", "LIST_SECTION_FIELD_ID"]]);
});
