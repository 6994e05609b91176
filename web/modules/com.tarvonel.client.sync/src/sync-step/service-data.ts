import { KLOR } from "#lib/utils";
import type { ServerReply, ValueMapEntry } from "../api.ts";

export type ServiceData = Record<string, unknown>;

/**
 * The content of a reply from the sync service, as an object. An entry without a key is stored under its position. An entry
 * that names an object and has entries of its own is stored under the name of the object.
 */
export function serviceDataToObject(reply: unknown): ServiceData {
  return ((reply && contentOf(KLOR.toObject(reply))) ?? {}) as ServiceData;
}

/** A reply that has this content, for steps of other modules that decode it themselves. */
export function replyWith({ 0: records, ...named }: ServiceData): ServerReply {
  return { valueMap: [{ value: records }, ...Object.entries(named).map(([key, value]) => ({ key, value }))] };
}

/** The objects under a key: there may be one, or a list of them. */
export function partsOf(content: unknown): ServiceData[] {
  return [content].flat().filter(isObject);
}

/**
 * Ids come as a list, or as an object that has them as its values or, if these are empty, as its names. If the server names
 * ids in several parts, such as one for each object, the list contains lists.
 */
export function idsIn(ids: unknown): string[] {
  if (Array.isArray(ids)) return ids.flatMap(idsIn);
  if (!ids || typeof ids !== "object") return ids ? [String(ids)] : [];
  return Object.entries(ids).map(([name, value]) => String(value || name));
}

function contentOf(reply: unknown): unknown {
  if (!reply || typeof reply !== "object") return reply;
  const { valueMap, value, values, data, pageUI } = reply as ServerReply & { data?: unknown[]; pageUI?: unknown };
  if (pageUI) return { pageUI };
  if (Array.isArray(valueMap) && valueMap.length > 0) return objectOf(valueMap);
  return (Array.isArray(data) && data.length > 0 ? data : value) ?? values ?? null;
}

function objectOf(entries: ValueMapEntry[]): ServiceData {
  const result: ServiceData = {};
  for (const [place, entry] of entries.entries()) {
    const { key, value } = entry;
    const content = contentOf(entry);
    if (!key) result[place] = content;
    else if (value && content !== value) put(result, String(value), content);
    else result[key] = isEmpty(result[key]) ? content : collected(result[key], content);
  }
  return result;
}

/** An object may come in several parts. */
function put(result: ServiceData, name: string, content: unknown): void {
  const known = result[name];
  if (!isObject(known) || !isObject(content)) {
    result[name] = content;
    return;
  }
  for (const [member, value] of Object.entries(content)) {
    const all = `${member}_`;
    if (!isEmpty(known[member])) known[all] = [...((known[all] as unknown[]) ?? [known[member]]), value];
    known[member] = value;
  }
}

function collected(known: unknown, value: unknown): unknown[] {
  return Array.isArray(known) ? [...known, value] : [known, value];
}

function isEmpty(value: unknown): boolean {
  return value === undefined || value === null || value === "" || (Array.isArray(value) && value.length === 0);
}

function isObject(value: unknown): value is ServiceData {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}
