/** Replaces the engine's button with the screen's own bar. Returns false for a draft, which keeps its button. */
export function replaceBar(root: Element, className: string, parts: Element[]): boolean {
  const place = root.querySelector("#finalize_div");
  if (!place) return false;
  const bar = Object.assign(document.createElement("div"), { id: place.id, className });
  bar.append(...parts);
  place.replaceWith(bar);
  return true;
}

export function barButton(id: string, value: string, tap: () => void, className = ""): HTMLInputElement {
  const element = Object.assign(document.createElement("input"), { type: "button", id, className, value });
  element.addEventListener("click", tap);
  return element;
}
