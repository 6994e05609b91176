import { findObject } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { readData } from "#org/data-files";

type Restriction = "hidden" | "private" | "readOnly" | "keeps";

const restrictions = readData<Record<string, Partial<Record<Restriction, string[]>>>>("rights");

/** What one person may see and do. */
export class Rights {
  readonly #restrictions: Partial<Record<Restriction, string[]>>;

  constructor(private readonly user: CrmRecord) {
    this.#restrictions = restrictions[String(user["Title"])] ?? {};
  }

  knows(object: string): boolean {
    return findObject(object) !== undefined && !this.#is("hidden", object);
  }

  /** Tells which records of an object this person sees. */
  viewOf(object: string): (record: CrmRecord) => boolean {
    if (!this.knows(object)) return () => false;
    return this.#is("private", object) ? (record) => record["OwnerId"] === this.user.Id : () => true;
  }

  mayChange(object: string): boolean {
    return this.knows(object) && !this.#is("readOnly", object);
  }

  mayDelete(object: string): boolean {
    return this.mayChange(object) && !this.#is("keeps", object);
  }

  #is(restriction: Restriction, object: string): boolean {
    return this.#restrictions[restriction]?.includes(object) ?? false;
  }
}
