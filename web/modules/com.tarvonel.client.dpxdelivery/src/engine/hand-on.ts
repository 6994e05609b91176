/** Lets a node answer under the same names what another one knows: pages of others ask whichever of them they have. */
export function handOn<Node extends object, Other extends object>(
  { prototype }: { prototype: Node },
  names: readonly (string & keyof Other)[],
  whoKnows: (node: Node) => Other,
): void {
  for (const name of names) {
    const value = function (this: Node, ...asked: unknown[]): unknown {
      const other = whoKnows(this);
      return Reflect.apply(other[name] as (...asked: unknown[]) => unknown, other, asked);
    };
    Object.defineProperty(prototype, name, { value, configurable: true, writable: true });
  }
}
