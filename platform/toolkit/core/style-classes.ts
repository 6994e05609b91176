/** Replaces the style classes `old` by others. Classes are separated by blanks. */
export function changeClasses({ classList }: Element, classes?: string | null, old?: string | null): void {
  classList.remove(...classesIn(old));
  classList.add(...classesIn(classes));
}

export function classesIn(text?: string | null): string[] {
  return (text ?? "").split(/\s+/).filter(Boolean);
}
