import type { Component } from "./component.ts";
import { findClass, namesOf } from "./registry.ts";

/** All components that exist, by id. If several have the same id, the newest is found. */
const living = new Map<string, Component[]>();
const counters = new Map<string, number>();

type Any = Pick<Component, "getItemId"> & object;

export function remember(component: object, id: string): void {
  living.set(id, [...(living.get(id) ?? []), component as Component]);
}

export function forget(component: object, id: string): void {
  const others = (living.get(id) ?? []).filter((each) => each !== component);
  if (others.length > 0) living.set(id, others);
  else living.delete(id);
}

/** Makes an id for a component that was given none, from its type and a running number. */
export function giveId(component: object): string {
  const { className, typeName } = namesOf(component.constructor);
  const prefix = `x-${(typeName ?? className).toLowerCase()}-`.replace(/\./g, "-");
  const number = (counters.get(prefix) ?? 0) + 1;
  counters.set(prefix, number);
  return prefix + number;
}

export function byId<T extends Component = Component>(id: string): T | undefined {
  return living.get(id)?.at(-1) as T | undefined;
}

export function byItemId(itemId: string): Component[] {
  return everybody().filter((each) => (each as Any).getItemId() === itemId);
}

/** All components of a type, or of a type derived from it, that have the given members. */
export function byType<T extends Component = Component>(typeName: string, members: object = {}): T[] {
  const wanted = findClass(typeName);
  const isMeant = (each: Component) =>
    each instanceof (wanted as never as typeof Component) &&
    Object.entries(members).every(([name, value]) => (each as unknown as Record<string, unknown>)[name] === value);
  return wanted ? (everybody().filter(isMeant) as T[]) : [];
}

function everybody(): Component[] {
  return [...living.values()].flat();
}
