import { KLOR } from "#lib/utils";

/** Lets others ask for members as they ask widgets for options: `getPageModel()` answers `pageModel`. */
export function offerGetters<Offered extends object>(
  { prototype }: { prototype: Offered },
  ...members: (keyof Offered & string)[]
): void {
  for (const member of members) {
    const value = function (this: Offered) {
      return this[member];
    };
    Object.defineProperty(prototype, `get${KLOR.string.capitalize(member)}`, {
      value,
      writable: true,
      configurable: true,
    });
  }
}
