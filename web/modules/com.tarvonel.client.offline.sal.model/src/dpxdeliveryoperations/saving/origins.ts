/**
 * Remembers which record each one on a page was created from. This isn't stored anywhere else, so the page keeps it,
 * even when it reads its records again.
 */
import type { DPXDeliveryData } from "../../impl/delivery-data.ts";
import type { RecordData } from "../../utils/data/writing/column-values.ts";
import { currentIdOf } from "../../utils/sync-data/open-records.ts";

export interface Origin {
  Id: string;
  sourceId: string;
  /** The values that the save wrote into the source record, by row of the office's source updates. */
  given: Record<number, string>;
  /** The technician has removed the record again. Its page may still show the values that the source got from it. */
  isRemoved?: boolean;
}

/** What a page knows about the sources of its records. */
export interface PageOrigins {
  whenRead: readonly Origin[];
  /** Includes the origins from later saves. */
  latest: readonly Origin[];
  /** The source records as the page read them or last saved them. */
  sources: readonly RecordData[];
}

const pages = new WeakMap<DPXDeliveryData, PageOrigins>();

export function pageOrigins(data: DPXDeliveryData): PageOrigins {
  return pages.get(data) ?? { whenRead: [], latest: [], sources: [] };
}

export function originsOf(data: DPXDeliveryData): Origin[] {
  return [...pageOrigins(data).latest];
}

/** Called for records that have just been read. */
export function resumeOrigins(data: DPXDeliveryData, origins: Origin[] = []): void {
  pages.set(data, { ...pageOrigins(data), whenRead: origins, latest: origins });
}

/** Called after the page is read, and after each save. */
export function noteSources(data: DPXDeliveryData, latest: RecordData[], saved: Origin[] = []): void {
  const known = pageOrigins(data);
  const others = known.latest.filter((origin) => !originIn(saved, origin));
  pages.set(data, { ...known, latest: [...others, ...saved], sources: [...latest, ...known.sources] });
}

/** A sync may have given the record another id. */
export function originIn(origins: readonly Origin[], { Id }: { Id?: string }): Origin | undefined {
  return origins.find((origin) => currentIdOf(origin.Id) === currentIdOf(Id));
}
