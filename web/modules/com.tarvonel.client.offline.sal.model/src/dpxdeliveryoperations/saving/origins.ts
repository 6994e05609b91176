/**
 * Which record each one on a page is made from. Nothing stored tells that, so the page keeps it, also when it reads its
 * records again.
 */
import type { DPXDeliveryData } from "../../impl/delivery-data.ts";
import type { RecordData } from "../../utils/data/writing/column-values.ts";
import { currentIdOf } from "../../utils/sync-data/open-records.ts";

export interface Origin {
  Id: string;
  sourceId: string;
  /** What the record has given its source, by line of the configuration. */
  given: Record<number, string>;
  /** The technician has removed the record again. Its page may still show what the source had got from it. */
  isRemoved?: boolean;
}

/** What a page knows of the records that its own are made from. */
export interface PageOrigins {
  whenRead: readonly Origin[];
  /** With those of later saves. */
  latest: readonly Origin[];
  /** The sources as the page has found them, or left them with its last save. */
  sources: readonly RecordData[];
}

const pages = new WeakMap<DPXDeliveryData, PageOrigins>();

export function pageOrigins(data: DPXDeliveryData): PageOrigins {
  return pages.get(data) ?? { whenRead: [], latest: [], sources: [] };
}

export function originsOf(data: DPXDeliveryData): Origin[] {
  return [...pageOrigins(data).latest];
}

/** For records that have just been read. */
export function resumeOrigins(data: DPXDeliveryData, origins: Origin[] = []): void {
  pages.set(data, { ...pageOrigins(data), whenRead: origins, latest: origins });
}

/** After the page is read, and after each save. */
export function noteSources(data: DPXDeliveryData, latest: RecordData[], saved: Origin[] = []): void {
  const known = pageOrigins(data);
  const others = known.latest.filter((origin) => !originIn(saved, origin));
  pages.set(data, { ...known, latest: [...others, ...saved], sources: [...latest, ...known.sources] });
}

/** A sync may have given the record another id. */
export function originIn(origins: readonly Origin[], { Id }: { Id?: string }): Origin | undefined {
  return origins.find((origin) => currentIdOf(origin.Id) === currentIdOf(Id));
}
