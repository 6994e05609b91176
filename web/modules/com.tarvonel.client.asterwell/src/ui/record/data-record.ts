/*
 * Keeps a record's values in one object that reads and writes share. A given `r` is used as it is,
 * not copied, so `push` also changes the object that the caller passed in.
 */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";

/** A record's values, as saves read them and other modules write them. */
export class DataRecord extends BaseObject {
  values: Values;

  constructor({ r }: { r?: Values | null } = {}) {
    super();
    this.values = r ?? {};
  }

  get __r(): Values {
    return this.values;
  }

  pull(name: string): Values[string] {
    return this.values[name];
  }

  push(name: string, value: Values[string]): void {
    this.values[name] = value;
  }
}

KLOR.Package("com.tarvonel.client.asterwell.record").Class("DataRecord", DataRecord);
