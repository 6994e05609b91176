import { KLOR } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { mayDelete } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { type DeliveryEngineImpl, isSameLine, type ShownLine } from "../../engine.ts";

export async function askToRemove(): Promise<boolean> {
  const answer = await KLOR.Msg.confirm({
    title: translatePage("TAG0071", "Remove"),
    text: translatePageWords(
      "Are you sure you want to delete this record? (Save still needed to commit these changes)",
    ),
  });
  return answer === "YES";
}

/**
 * Removes a line from the page, even if its position has changed. The next save deletes it. Fails if the technician may not
 * delete it: the org would keep the line, and the customer would have signed a total without it.
 */
export async function removeLine(engine: DeliveryEngineImpl, layoutId: string, line: ShownLine): Promise<void> {
  if (line.Id && !(await mayDelete(line.Id))) throw translatePageWords("Only the office can delete this.");
  const rowIndex = linesOf(engine, layoutId).findIndex((each) => isSameLine(line, each));
  if (rowIndex < 0) return;
  const data = engine.getTargetData()!.getData()!;
  await request(engine, "DPXDELIVERY.DELETE_RECORDS", { alias: layoutId, data, records: [{ rowIndex }] });
  await engine.getPageMetaData()?.rules.computeAgain();
}

/** In the page's own order, not as a grid may have sorted them. */
export function linesOf(engine: DeliveryEngineImpl, layoutId: string): ShownLine[] {
  return engine.getTargetData()!.getDetailValueFromPath(`details.${layoutId}`).lines;
}
