import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { WITHOUT_TAG } from "#toolkit/core/texts";

export type Texts = Record<string, string>;

/** A display tag as the device stores it. */
export interface DisplayTag {
  module_id: string;
  tag_id: string;
  value: string;
}

interface Pair {
  Key: string;
  Value: string;
}

declare module "#lib/core" {
  interface Services {
    "com.tarvonel.client.translation": TranslationService;
  }
}

/** The texts of one part of the product. Code may ask for a dictionary early: it is filled once the tags are loaded. */
export class Translation extends BaseObject {
  #texts: Texts;

  constructor(
    data: Texts | Pair[],
    private readonly service: TranslationService,
  ) {
    super();
    this.#texts = textsOf(data);
  }

  replaceData(data: Texts | Pair[]): void {
    this.#texts = textsOf(data);
  }

  getTagArray(): Pair[] {
    return Object.entries(this.#texts).map(([Key, Value]) => ({ Key, Value }));
  }

  isEmpty(): boolean {
    return Object.keys(this.#texts).length === 0;
  }

  /** The text of a tag, or else the default. "DPXDELIVERY.TAG020" asks another dictionary. */
  T(key: string, text = ""): string {
    if (key.includes(".")) return this.service.T(key, text);
    return this.#find(key) ?? (key === WITHOUT_TAG ? this.#find(text) : undefined) ?? text;
  }

  #find(tag: string): string | undefined {
    return Object.hasOwn(this.#texts, tag) ? this.#texts[tag] : undefined;
  }
}

/** All texts that the org configures, by dictionary. */
export class TranslationService extends BaseObject {
  readonly #dictionaries = new Map<string, Translation>();
  #hasData = false;

  addData(data: Texts | Pair[], name: string): void {
    this.#hasData = true;
    this.getDictionary(name).replaceData(data);
  }

  /** Texts of the dictionary "COMMON" replace those of the same tags in every other dictionary. */
  setData(tags: DisplayTag[]): void {
    const modules = new Map<string, Texts>();
    for (const { module_id, tag_id, value } of tags) {
      if (!modules.has(module_id)) modules.set(module_id, {});
      modules.get(module_id)![tag_id] = value;
    }
    for (const [name, texts] of modules) this.addData({ ...texts, ...modules.get("COMMON") }, name);
  }

  isEmpty(): boolean {
    return !this.#hasData;
  }

  /** Makes the next load read the texts again. Until then, the present ones stay. */
  expire(): void {
    this.#hasData = false;
  }

  getDictionary(name: string): Translation {
    let dictionary = this.#dictionaries.get(name);
    if (!dictionary) {
      dictionary = new Translation({}, this);
      this.#dictionaries.set(name, dictionary);
    }
    return dictionary;
  }

  /** The key consists of the dictionary and the tag, as in "IPAD.IPAD006_TAG157". */
  T(key: string, text?: string): string {
    const point = key.indexOf(".");
    return this.getDictionary(key.slice(0, Math.max(point, 0))).T(key.slice(point + 1), text);
  }
}

function textsOf(data: Texts | Pair[]): Texts {
  return Array.isArray(data) ? Object.fromEntries(data.map(({ Key, Value }) => [Key, Value])) : { ...data };
}

const utils = KLOR.Package("com.tarvonel.client.dpxconsole.utils");
utils.Class("Translation", Translation);
utils.Class("TranslationService", TranslationService);
