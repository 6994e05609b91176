/**
 * Adds methods to a class that call the methods of the same names on another object. Modules from outside call them on either
 * of the two objects, depending on which one they have.
 */
export function delegate<Asked extends object, Other extends object>(
  { prototype }: { prototype: Asked },
  names: readonly (string & keyof Other)[],
  whoKnows: (asked: Asked) => Other,
): void {
  for (const name of names) {
    const value = function (this: Asked, ...question: unknown[]): unknown {
      const other = whoKnows(this);
      return Reflect.apply(other[name] as (...question: unknown[]) => unknown, other, question);
    };
    Object.defineProperty(prototype, name, { value, configurable: true, writable: true });
  }
}
