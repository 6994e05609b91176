import {
  listenToGestures,
  type Model,
  type NodeRecord,
  swallowClick,
  Tree,
  type TreeNode,
  type TreeOptions,
} from "#toolkit/toolkit";

/**
 * Within this distance from an edge, the tree scrolls: by a step in the first frame, and then faster and faster, since some
 * trees have hundreds of rows.
 */
const EDGE = 48;
const STEP = 8;
const FASTEST = 48;
/** Even a finger that is held still moves by a few pixels. */
const SLIP = 8;

/** A node that is being dragged. */
interface Carried {
  node: TreeNode;
  label: HTMLElement;
  /** The vertical position where the drag began, or where the pointer last was away from the edges. */
  from: number;
  /** Aborted when the drag ends. */
  way: AbortController;
}

/**
 * A tree whose nodes can be dragged to others: at once with a mouse, and after a long press with a finger, which would
 * otherwise scroll. Fires "move" (node, target) when a node is dropped where it can stay.
 */
export abstract class MovableTree<Options extends TreeOptions = TreeOptions> extends Tree<Options> {
  #carried?: Carried;
  #target?: TreeNode;
  #pointer = { x: 0, y: 0 };

  /** Whether `node` may be put into `target`. */
  protected abstract __canTake(target: TreeNode, node: TreeNode): boolean;

  protected override __initializeRows(): void {
    super.__initializeRows();
    const gestures = {
      longpress: (start: PointerEvent) => this.#lift(start),
      dragstart: (start: PointerEvent) => {
        if (start.pointerType === "mouse") this.#lift(start);
        return this.#carried !== undefined;
      },
      drag: (_move: unknown, event: PointerEvent) => this.#carry(event),
      dragend: (_move: unknown, { type }: PointerEvent) => type === "pointerup" && this.#letGo(),
    };
    listenToGestures(this.__bodyElement, gestures, this.__lifetime);
  }

  #lift(start: PointerEvent): void {
    const row = this.__rowOf(start.target);
    const node = (row?.record as NodeRecord | undefined)?.node;
    if (!row || node?.id === undefined || this.#carried) return;
    const label = document.createElement("div");
    label.className = "explorer-carried";
    label.dataset["kind"] = row.element.dataset["kind"];
    label.append(
      ...[...row.element.querySelectorAll(".x-tree-icon, .x-tree-text")].map((part) => part.cloneNode(true)),
    );
    const way = new AbortController();
    this.#carried = { node, label, from: start.clientY, way };
    // the drag also ends if the system interrupts the touch, or if the tree is destroyed
    const putDown = () => this.#putDown();
    const { signal } = way;
    for (const end of ["pointerup", "pointercancel"]) window.addEventListener(end, putDown, { signal });
    window.addEventListener("keydown", ({ key }) => key === "Escape" && putDown(), { signal });
    this.__lifetime.addEventListener("abort", putDown, { signal });
    this.element.append(label);
    this.element.closest(".explorer-tree")?.classList.add("explorer-dragging");
    this.#carry(start);
    this.#scrollAtEdges();
  }

  #carry({ clientX: x, clientY: y }: PointerEvent): void {
    this.#pointer = { x, y };
    this.#pointAt();
  }

  /** Finds the node below the pointer. It also changes when the tree scrolls. */
  #pointAt(): void {
    const { node, label } = this.#carried!;
    const { x, y } = this.#pointer;
    const touched = document.elementFromPoint(x, y);
    const row = this.__bodyElement.contains(touched) ? this.__rowOf(touched) : undefined;
    const below = (row?.record as NodeRecord | undefined)?.node;
    this.#target = below && this.__canTake(below, node) ? below : undefined;
    const { width, height } = label.getBoundingClientRect();
    const top = (row?.element.getBoundingClientRect().top ?? y) - height - 2;
    Object.assign(label.style, { left: `${Math.max(x - width / 2, 8)}px`, top: `${Math.max(top, 0)}px` });
    this.__draw();
  }

  #scrollAtEdges(step = STEP): void {
    if (!this.#carried) return;
    const { top, bottom } = this.viewElement.getBoundingClientRect();
    const { y } = this.#pointer;
    // a drag that begins near an edge only scrolls once it moves towards that edge; one from elsewhere scrolls there right away
    if (y > top + EDGE && y < bottom - EDGE) this.#carried.from = y;
    const way = y - this.#carried.from;
    const before = this.viewElement.scrollTop;
    if (y < top + EDGE && way < -SLIP) this.viewElement.scrollTop -= step;
    if (y > bottom - EDGE && way > SLIP) this.viewElement.scrollTop += step;
    const hasScrolled = this.viewElement.scrollTop !== before;
    if (hasScrolled) this.#pointAt();
    requestAnimationFrame(() => this.#scrollAtEdges(hasScrolled ? Math.min(step * 1.01, FASTEST) : STEP));
  }

  #letGo(): void {
    swallowClick(); // a mouse also clicks the row that it is released on
    if (!this.#carried || !this.#target) return;
    const { id } = this.#target;
    this.#pointAt(); // a sync may have put another node there, which the technician hasn't chosen
    if (this.#target?.id === id) this.fire("move", this.#carried.node, this.#target);
  }

  #putDown(): void {
    this.#carried?.way.abort();
    this.#carried?.label.remove();
    this.#carried = undefined;
    this.#target = undefined;
    this.element.closest(".explorer-tree")?.classList.remove("explorer-dragging");
    this.__draw();
  }

  protected override __rowClassesOf(record: Model): string[] {
    const { node } = record as NodeRecord;
    const takes = this.#carried && this.__canTake(node, this.#carried.node);
    const isTarget = node === this.#target;
    return [...super.__rowClassesOf(record), takes ? "explorer-takes" : "", isTarget ? "explorer-target" : ""];
  }
}
