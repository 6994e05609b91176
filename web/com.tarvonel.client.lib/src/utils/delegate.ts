/** Lets an object answer under the same names what another one knows: modules of others ask whichever of them they have. */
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
