import { listOf } from "../impl/page-data.ts";
import { roundedFor, wantedBy } from "../utils/data/mapping/typed-values.ts";
import { type DescribedField, shareDescribe, shareFields } from "../utils/meta-data/describes.ts";
import { rightToWrite } from "../utils/meta-data/rights.ts";
import { type AnsweredSection, answeredSections } from "./answered-sections.ts";
import type { Pair, SavedRecord, SaveRequest } from "./save-request.ts";

/**
 * The labels of prices that a code snippet has given to lines, though the org doesn't take them from this technician. Then nothing
 * of the answer can be taken over, since the order's total contains these prices. Fails if one is no number.
 */
export async function closedPrices(request: SaveRequest, answer: SaveRequest): Promise<string[]> {
  const [_header, ...lines] = answeredSections(request, answer);
  return [...new Set((await Promise.all(lines.map(closedPricesIn))).flat())];
}

async function closedPricesIn({ objName, records }: AnsweredSection): Promise<string[]> {
  const prices = (await shareFields(objName)).filter(({ type, calculated }) => type === "currency" && !calculated);
  if (prices.length === 0) return [];
  const describe = await shareDescribe(objName);
  return records.flatMap(({ record, before }) => {
    const right = rightToWrite(record.targetRecordId);
    const given = prices.filter((field) => isGiven(field, record, before));
    const closed = given.filter((field) => describe[right] === false || field[right] === false);
    return closed.map(({ label, name }) => label ?? name);
  });
}

/** Whether a snippet has changed the price. One that was only emptied is in no total. */
function isGiven(field: DescribedField, record: SavedRecord, before?: SavedRecord): boolean {
  const [price, earlier] = [record, before].map((each) => {
    return listOf<Pair>(each?.targetRecordAsKeyValue).findLast(({ key }) => key === field.name)?.value;
  });
  if ((price ?? "") === "") return false;
  if (wantedBy(field.type, price)) throw new Error(`${field.name} takes a number, not "${price}"`);
  return Number(roundedFor(field, price)) !== Number(roundedFor(field, earlier) || 0);
}
