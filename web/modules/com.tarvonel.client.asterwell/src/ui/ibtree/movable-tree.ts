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
 * So near to an edge the tree scrolls: by a step in the first frame, and then ever faster, since some have hundreds of
 * rows.
 */
const EDGE = 48;
const STEP = 8;
const FASTEST = 48;
/** A finger that holds still still moves by some pixels. */
const SLIP = 8;

/** A node on its way. */
interface Carried {
  node: TreeNode;
  label: HTMLElement;
  /** The height at which it was taken up, or was last away from the edges. */
  from: number;
  /** Aborted when the node is put down. */
  way: AbortController;
}

/**
 * A tree whose nodes can be carried to others: by a mouse at once, by a finger that has held still before, since it
 * scrolls otherwise. Fires "move" (node, target) when one is let go where it can stay.
 */
export abstract class MovableTree<Options extends TreeOptions = TreeOptions> extends Tree<Options> {
  #carried?: Carried;
  #target?: TreeNode;
  #pointer = { x: 0, y: 0 };

  /** Whether a node may get another one. */
  protected abstract canTake(target: TreeNode, node: TreeNode): boolean;

  protected override initializeRows(): void {
    super.initializeRows();
    const gestures = {
      longpress: (start: PointerEvent) => this.#lift(start),
      dragstart: (start: PointerEvent) => {
        if (start.pointerType === "mouse") this.#lift(start);
        return this.#carried !== undefined;
      },
      drag: (_move: unknown, event: PointerEvent) => this.#carry(event),
      dragend: (_move: unknown, { type }: PointerEvent) => type === "pointerup" && this.#letGo(),
    };
    listenToGestures(this.bodyElement, gestures, this.lifetime);
  }

  #lift(start: PointerEvent): void {
    const row = this.rowOf(start.target);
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
    // the system can also take the finger away, and a sync the tree
    const putDown = () => this.#putDown();
    const { signal } = way;
    for (const end of ["pointerup", "pointercancel"]) window.addEventListener(end, putDown, { signal });
    window.addEventListener("keydown", ({ key }) => key === "Escape" && putDown(), { signal });
    this.lifetime.addEventListener("abort", putDown, { signal });
    this.element.append(label);
    this.element.closest(".explorer-tree")?.classList.add("explorer-dragging");
    this.#carry(start);
    this.#scrollAtEdges();
  }

  #carry({ clientX: x, clientY: y }: PointerEvent): void {
    this.#pointer = { x, y };
    this.#pointAt();
  }

  /** Finds the node below the pointer, which also changes when the tree scrolls. */
  #pointAt(): void {
    const { node, label } = this.#carried!;
    const { x, y } = this.#pointer;
    const touched = document.elementFromPoint(x, y);
    const row = this.bodyElement.contains(touched) ? this.rowOf(touched) : undefined;
    const below = (row?.record as NodeRecord | undefined)?.node;
    this.#target = below && this.canTake(below, node) ? below : undefined;
    const { width, height } = label.getBoundingClientRect();
    const top = (row?.element.getBoundingClientRect().top ?? y) - height - 2;
    Object.assign(label.style, { left: `${Math.max(x - width / 2, 8)}px`, top: `${Math.max(top, 0)}px` });
    this.draw();
  }

  #scrollAtEdges(step = STEP): void {
    if (!this.#carried) return;
    const { top, bottom } = this.viewElement.getBoundingClientRect();
    const { y } = this.#pointer;
    // the first and the last row are taken up at an edge, and may go the other way; who comes back to it wants to go on there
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
    swallowClick(); // a mouse also clicks what it comes to
    if (!this.#carried || !this.#target) return;
    const { id } = this.#target;
    this.#pointAt(); // a sync may have brought another node there: nobody has chosen that
    if (this.#target?.id === id) this.fire("move", this.#carried.node, this.#target);
  }

  #putDown(): void {
    this.#carried?.way.abort();
    this.#carried?.label.remove();
    this.#carried = undefined;
    this.#target = undefined;
    this.element.closest(".explorer-tree")?.classList.remove("explorer-dragging");
    this.draw();
  }

  protected override rowClassesOf(record: Model): string[] {
    const { node } = record as NodeRecord;
    const takes = this.#carried && this.canTake(node, this.#carried.node);
    const isTarget = node === this.#target;
    return [...super.rowClassesOf(record), takes ? "explorer-takes" : "", isTarget ? "explorer-target" : ""];
  }
}
