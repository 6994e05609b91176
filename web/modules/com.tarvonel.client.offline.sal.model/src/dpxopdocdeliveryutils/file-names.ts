/**
 * Characters that aren't allowed in a file name, or that look different in its address: documents find their signatures
 * by the last part of the address.
 */
const UNFIT = /[^\w.-]/g;

/** Joins the parts that make the name of a document's file unique. */
export function documentFileName(parts: readonly (string | number)[], ending: string): string {
  return `${parts.join("_").replace(UNFIT, "_")}.${ending}`;
}
