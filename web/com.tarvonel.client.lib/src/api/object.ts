import { KLOR } from "#lib/utils";
import type { NamedClass } from "#lib/utils/classes";
import { takeUnfinished } from "#lib/utils/plain-classes";

/** The root of all classes; on its package it is called "Object". */
export class BaseObject {
  constructor() {
    const unfinished = takeUnfinished(new.target);
    if (unfinished) return unfinished as this;
  }

  get __self(): NamedClass {
    return this.constructor as NamedClass;
  }

  /** The short name of the object's class on its package. */
  getClassName(): string {
    return this.__self.__className ?? "unknown";
  }

  toString(description?: string): string {
    const name = this.getClassName().replace(/^com\.tarvonel\.client\./, "client.");
    return description ? `${name} ( ${description})` : name;
  }
}

KLOR.Package("com.tarvonel.client.lib.api").Class("Object", BaseObject);
