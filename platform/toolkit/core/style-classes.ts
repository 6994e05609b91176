/** Replaces the style classes `old` by others. Classes are separated by blanks. */
export function changeClasses({ classList }: Element, classes?: string, old?: string): void {
  classList.remove(...classesIn(old));
  classList.add(...classesIn(classes));
}

export function classesIn(text = ""): string[] {
  return text.split(/\s+/).filter(Boolean);
}
