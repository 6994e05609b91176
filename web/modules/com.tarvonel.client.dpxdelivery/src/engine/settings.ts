import { BaseObject } from "#lib/api";
import { isTrue, KLOR } from "#lib/utils";
import type { Answer } from "#modules/com.tarvonel.client.mvc/src/api";

/** The office's settings for transactions, by key. */
export class Settings extends BaseObject {
  readonly #values: Map<string, string>;

  constructor({ stringMap }: Answer<"DPXDELIVERY.RETRIEVE_SETTINGS"> = { stringMap: [] }) {
    super();
    this.#values = new Map(stringMap.map(({ key, value }) => [key, value]));
  }

  getSetting(key: string): string | undefined;
  /** With "bool", returns true or false, but a missing or empty setting as it is. */
  getSetting(key: string, type: "bool"): boolean | "" | undefined;
  getSetting(key: string, type?: "bool"): string | boolean | undefined {
    const value = this.#values.get(key);
    return type && value ? isTrue(value) : value;
  }
}

KLOR.Package("com.tarvonel.client.dpxdelivery.engine").Class("Settings", Settings);
