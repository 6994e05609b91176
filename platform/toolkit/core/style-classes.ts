/** Puts style classes, with blanks between them, in the place of others. */
export function changeClasses({ classList }: Element, classes?: string, old?: string): void {
  const namesIn = (text = "") => text.split(/\s+/).filter(Boolean);
  classList.remove(...namesIn(old));
  classList.add(...namesIn(classes));
}
