/*
 * Decides by a person's title what they may do with each object. The data lists only what is
 * forbidden, so an object without an entry is open to them. Every question about writing passes
 * through #mayWrite and from there through knows, so a hidden object can't be made, changed or
 * deleted either.
 */
import { findObject } from "#org/crm/objects";
import type { CrmRecord } from "#org/crm/records";
import { readData } from "#org/data-files";

/**
 * Of the limits on writing, "given" stops only making, "final" only changing and "keeps" only
 * deleting, while "readOnly" stops all three.
 */
type Restriction = "hidden" | "private" | "readOnly" | "given" | "final" | "keeps";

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

  /** Returns a function that tells whether this person sees a record of the object. */
  viewOf(object: string): (record: CrmRecord) => boolean {
    if (!this.knows(object)) return () => false;
    return this.#is("private", object) ? (record) => record["OwnerId"] === this.user.Id : () => true;
  }

  mayMake(object: string): boolean {
    return this.#mayWrite(object) && !this.#is("given", object);
  }

  mayChange(object: string): boolean {
    return this.#mayWrite(object) && !this.#is("final", object);
  }

  mayDelete(object: string): boolean {
    return this.#mayWrite(object) && !this.#is("keeps", object);
  }

  #mayWrite(object: string): boolean {
    return this.knows(object) && !this.#is("readOnly", object);
  }

  #is(restriction: Restriction, object: string): boolean {
    return this.#restrictions[restriction]?.includes(object) ?? false;
  }
}
