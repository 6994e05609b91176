import { escapeMarkup } from "#lib/utils";
import { translatePageWords } from "#toolkit/core/texts";
import { listOf } from "../impl/page-data.ts";
import { roundedFor, wantedBy } from "../utils/data/mapping/typed-values.ts";
import { type DescribedField, shareDescribe, shareFields } from "../utils/meta-data/describes.ts";
import { isLocalId } from "../utils/sync-data/change.ts";
import { currentIdOf } from "../utils/sync-data/open-records.ts";
import { type AnsweredSection, answeredSections } from "./answered-sections.ts";
import type { Pair, SavedRecord, SaveRequest } from "./save-request.ts";

/** A failure whose reason is shown to the technician, as markup. */
export class Refusal extends Error {}

/**
 * Fails if a code snippet has given a line a price that never reaches the org: the line or the field is closed to the
 * technician, or the price is no number. Then nothing of the answer can be taken over, since the order's total contains
 * that price.
 */
export async function checkPrices(request: SaveRequest, answer: SaveRequest): Promise<void> {
  const [_header, ...lines] = answeredSections(request, answer);
  const closed = new Set((await Promise.all(lines.map(closedPricesIn))).flat());
  if (closed.size === 0) return;
  const sentence = translatePageWords("Only the office can change some of these fields.");
  throw new Refusal(`${sentence} (${escapeMarkup([...closed].join(", "))})`);
}

/** The labels of changed prices that the org doesn't take from this technician. */
async function closedPricesIn({ objName, records }: AnsweredSection): Promise<string[]> {
  const prices = (await shareFields(objName)).filter(({ type, calculated }) => type === "currency" && !calculated);
  if (prices.length === 0) return [];
  const describe = await shareDescribe(objName);
  return records.flatMap(({ record, before }) => {
    const id = currentIdOf(record.targetRecordId);
    const right = !id || isLocalId(id) ? "createable" : "updateable";
    const changed = prices.filter((field) => isChanged(field, record, before));
    return changed.flatMap(({ label, name, [right]: isOpen }) =>
      describe[right] === false || isOpen === false ? (label ?? name) : [],
    );
  });
}

function isChanged(field: DescribedField, record: SavedRecord, before?: SavedRecord): boolean {
  const [price, earlier] = [record, before].map((each) => {
    return listOf<Pair>(each?.targetRecordAsKeyValue).findLast(({ key }) => key === field.name);
  });
  if (!price || numberIn(price, field) === numberIn(earlier, field)) return false;
  if (wantedBy(field.type, price.value)) throw new Error(`${field.name} takes a number, not "${price.value}"`);
  return true;
}

/** As a text, in which all that is no number is the same. A line without a price costs nothing. */
function numberIn(pair: Pair | undefined, field: DescribedField): string {
  return String(Number(roundedFor(field, pair?.value) || 0));
}
