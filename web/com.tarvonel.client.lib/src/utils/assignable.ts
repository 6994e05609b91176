/**
 * Lets scripts give computed members of a class values of their own, as they do with all others. Without it, such a member
 * ignores them, or throws.
 */
export function assignable<Shape extends object>({ prototype }: { prototype: Shape }, ...names: string[]): void {
  for (const name of names) {
    const { get } = Object.getOwnPropertyDescriptor(prototype, name)!;
    const set = function (this: Shape, value: unknown) {
      Object.defineProperty(this, name, { value, configurable: true, enumerable: true, writable: true });
    };
    Object.defineProperty(prototype, name, { get, set, configurable: true });
  }
}
