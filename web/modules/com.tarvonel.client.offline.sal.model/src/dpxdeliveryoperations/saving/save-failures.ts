/*
 * Turns the failures of a save into one text, with a general first sentence and then a line for
 * each failure that has a reason. A line gives the place on the page, the record's name if it has
 * one, and the reason.
 */
import { translateWords } from "#toolkit/core/texts";
import { storedPart } from "../../utils/data/writing/column-values.ts";
import type { BundleOutcome, RecordRequest } from "../../utils/data/writing/write-together.ts";
import { getNameField } from "../../utils/meta-data/object-maps.ts";
import type { Describes, RecordsToSave } from "./records-to-save.ts";

/** Returns a text for the technician that says which records aren't saved, and why. */
export function failureText(
  { lines, removed, hidden, describes }: RecordsToSave,
  failures: BundleOutcome["failures"],
): string {
  // Keyed by the request objects themselves, so failures must carry the same objects as
  // `RecordsToSave`, not copies.
  const places = new Map<RecordRequest, string>(
    [...lines, ...removed, ...hidden].map(({ request, place }) => [request, place]),
  );
  const reasons = [...failures].flatMap(([request, reason]) => {
    // A null reason adds no line, though the first sentence still appears.
    if (reason === null) return [];
    // The header has no place, so its object's label is used.
    const place = places.get(request) ?? labelOf(request, describes);
    return `${[place, nameOf(request)].filter((part) => part).join(" ")}: ${reason}`;
  });
  return [translateWords("Not everything could be saved."), ...reasons].join("\n");
}

function labelOf(request: RecordRequest, describes: Describes): string | undefined {
  return "data" in request ? (describes.get(request.type)?.label ?? request.type) : undefined;
}

function nameOf(request: RecordRequest): string {
  return "data" in request ? String(storedPart(request.data[getNameField(request.type)]) ?? "") : "";
}
