/** Puts style classes, with blanks between them, in the place of others. */
export function changeClasses({ classList }: Element, classes?: string, old?: string): void {
  classList.remove(...classesIn(old));
  classList.add(...classesIn(classes));
}

export function classesIn(text = ""): string[] {
  return text.split(/\s+/).filter(Boolean);
}
