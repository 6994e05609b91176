import { KLOR, withFallback } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { PageDataSet } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { runEvents } from "../events.ts";
import type { Pair } from "../fields/binding.ts";
import type { ChosenRecord } from "../fields/field-mapping.ts";
import { DPXPageReferenceField } from "../fields/reference-field.ts";
import type { LineRow } from "./edited-line.ts";
import type { DPXPageDetail } from "./page-detail.ts";

/** The part of the screen that adds lines: a grid, or the editor of a line. */
export interface LineGrid {
  /** Needed only where a lookup adds lines. */
  getStore?(): { getCount(): number; getAt(index: number): LineRow | undefined };
  /** Called once the lines are in the page's data, or with none after a failure. */
  onAddRecordsComplete(count: number, records: PageDataSet[]): void;
}

/** Adds an empty line, or one for each record that was chosen in the section's lookup. The page is blocked meanwhile. */
export async function addLines(
  section: DPXPageDetail,
  grid: LineGrid,
  selection: Pair[] = [],
  chosen: ChosenRecord[] = [],
): Promise<void> {
  const { root, layoutId, objectName, multiAddSearchField } = section;
  const engine = root.getDeliveryEngine();
  const choice = selection.length > 0 && {
    multiAddFieldApiName: multiAddSearchField,
    multiAddFieldRecordIds: selection.map(({ key }) => String(key)),
    multiAddFieldRecordValues: selection.map(({ value }) => String(value)),
  };
  const data = root.getDataModel().getData()!;
  root.getDataModel().noteChange();
  engine.blockApplication();
  const question = { processId: engine.processId, alias: layoutId, data, objectName, ...choice };
  const records = await withFallback(request(engine, "DPXDELIVERY.ADD_RECORDS", question), (reason) => {
    logger().error(reason);
    return [];
  });
  await section.onAddRecordsComplete(records, chosen, grid);
}

/** Completes lines that are in the page's data by now, uncovers the page, and tells the grid. */
export async function completeAdded(
  section: DPXPageDetail,
  records: PageDataSet[],
  chosen: ChosenRecord[],
  grid: LineGrid,
): Promise<void> {
  const { root, layoutId } = section;
  try {
    fillFromChoice(section, grid, records, chosen);
    root.getDataModel().getBindingHash()[`details.${layoutId}`]?.persistBinding();
    if (records.length > 0) {
      await root.rules.computeAgain(); // the customer may be shown the sum before anybody opens the new lines
      await runAddedEvent(section);
    }
  } catch (reason) {
    logger().error(reason);
  } finally {
    root.getDeliveryEngine().unblockApplication();
  }
  grid.onAddRecordsComplete(records.length, records);
}

/** Fills the new lines from the records that were chosen. Both are in the same order, but the grid may have sorted its rows. */
function fillFromChoice(section: DPXPageDetail, grid: LineGrid, records: PageDataSet[], chosen: ChosenRecord[]): void {
  const lookup = section.getFieldInfo(section.multiAddSearchField ?? "");
  const store = grid.getStore?.();
  if (chosen.length === 0 || !store || !(lookup instanceof DPXPageReferenceField)) return;
  const rows = Array.from({ length: store.getCount() }, (_, index) => store.getAt(index)!);
  const byId = new Map(rows.map((row) => [row.data["Id"], row]));
  const types = section.getAllFieldTypes(); // outside the loop, since it takes a while if the object has many fields
  for (const [index, { sobjectinfo }] of records.entries()) {
    const row = byId.get((sobjectinfo as { Id?: string }).Id);
    if (chosen[index]) section.executeGridFieldMappings(lookup, chosen[index], row, types);
  }
}

function logger() {
  return KLOR.getLoggingService().getLogger("DPXDELIVERY-PAGE-DETAIL-MODEL");
}

async function runAddedEvent(section: DPXPageDetail): Promise<void> {
  const event = section.getEventInfoFor("After Add Record");
  if (!event || KLOR.getClient().getApplicationParameter("klor-dpx-disable-events")) return;
  await runEvents(section.root, [event]);
}
