export interface MaskOptions {
  message?: string;
  /** What is below stays visible. */
  transparent?: boolean;
}

/** A cover with a spinner, over something that is busy. */
export function createMask({ message = "", transparent = false }: MaskOptions): HTMLElement {
  const mask = document.createElement("div");
  mask.className = `x-mask${transparent ? " x-mask-transparent" : ""}`;
  mask.role = "status";
  const text = Object.assign(document.createElement("p"), { textContent: message });
  mask.append(Object.assign(document.createElement("div"), { className: "x-spinner" }), text);
  return mask;
}
