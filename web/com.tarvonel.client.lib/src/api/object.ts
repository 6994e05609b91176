import { KLOR } from "#lib/utils";
import { inPlaceOf, type NamedClass } from "#lib/utils/classes";
import { complete, takeUnfinished } from "#lib/utils/plain-classes";

/** The root of all classes; on its package it is called "Object". */
export class BaseObject {
  /** Creates an object of this class, or of the one that another module has put in its place. */
  static create<Class extends new (...given: never[]) => BaseObject>(
    this: Class,
    ...given: ConstructorParameters<Class>
  ): InstanceType<Class> {
    // biome-ignore lint/complexity/noThisInStatic: the class that is asked to create
    const created = new (inPlaceOf(this))(...(given as never[])) as InstanceType<Class> & { [complete]?(): void };
    created[complete]?.();
    return created;
  }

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
