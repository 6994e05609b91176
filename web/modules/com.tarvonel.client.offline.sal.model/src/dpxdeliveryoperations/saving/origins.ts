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

const whenRead = new WeakMap<DPXDeliveryData, Origin[]>();
const sinceSave = new WeakMap<DPXDeliveryData, Origin[]>();
/** The sources as the page has found them, or left them with its last save. */
const sources = new WeakMap<DPXDeliveryData, RecordData[]>();

export function originsOf(data: DPXDeliveryData): Origin[] {
  return sinceSave.get(data) ?? originsWhenRead(data);
}

export function originsWhenRead(data: DPXDeliveryData): Origin[] {
  return whenRead.get(data) ?? [];
}

/** For records that have just been read. */
export function resumeOrigins(data: DPXDeliveryData, origins: Origin[] = []): void {
  whenRead.set(data, origins);
}

export function noteOrigins(data: DPXDeliveryData, saved: Origin[]): void {
  sinceSave.set(data, [...originsOf(data).filter((origin) => !originIn(saved, origin)), ...saved]);
}

export function noteSources(data: DPXDeliveryData, latest: RecordData[]): void {
  sources.set(data, [...latest, ...sourcesOf(data)]);
}

export function sourcesOf(data: DPXDeliveryData): RecordData[] {
  return sources.get(data) ?? [];
}

/** A sync may have given the record another id. */
export function originIn(origins: readonly Origin[], { Id }: { Id?: string }): Origin | undefined {
  return origins.find((origin) => currentIdOf(origin.Id) === currentIdOf(Id));
}
