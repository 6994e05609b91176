/**
 * Characters that a file's name can't hold, or that look different in its address: documents find their signatures by
 * the last part of an address.
 */
const UNFIT = /[^\w.-]/g;

/** Joins the parts that tell a document's file from all others. */
export function documentFileName(parts: readonly (string | number)[], ending: string): string {
  return `${parts.join("_").replace(UNFIT, "_")}.${ending}`;
}
