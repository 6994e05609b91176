type Alignment = "start" | "center" | "end" | "stretch";
type Packing = "start" | "center" | "end" | "justify";

/** How a container arranges what it holds. */
export interface Layout {
  type: "hbox" | "vbox" | "fit" | "card" | "default";
  /** Alignment across the direction of a box. */
  align?: Alignment;
  /** Distribution along the direction of a box. */
  pack?: Packing;
  /** How a new card appears. */
  animation?: "fade" | "slide" | false;
}

const PLACES: Record<string, string> = { start: "flex-start", end: "flex-end", justify: "space-between" };

export function layoutOf(given: Layout | Layout["type"] | null): Layout {
  const layout = given ?? "default";
  return typeof layout === "string" ? { type: layout } : layout;
}

export function arrange(element: HTMLElement, { type, align = "stretch", pack = "start", animation }: Layout): void {
  element.dataset["layout"] = type;
  if (animation) element.dataset["animation"] = animation;
  const isBox = type === "hbox" || type === "vbox";
  element.style.alignItems = isBox ? (PLACES[align] ?? align) : "";
  element.style.justifyContent = isBox ? (PLACES[pack] ?? pack) : "";
}
