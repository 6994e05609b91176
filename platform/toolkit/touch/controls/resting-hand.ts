import type SignaturePad from "signature_pad";
import type { PointGroup } from "signature_pad";

/** What moves less, in pixels, rests on the glass. */
const REST = 12;

/**
 * Lets somebody sign who lays the hand on the glass first. The pad follows one touch only, the one that came first: from a hand
 * that rests it goes on to the finger that moves. The strokes without the hand's blot have to be drawn anew.
 */
export function leavePenToFinger(
  pad: SignaturePad,
  canvas: HTMLCanvasElement,
  redraw: (strokes: PointGroup[]) => void,
): void {
  let waiting: PointerEvent | undefined;
  const wait = (touch: PointerEvent) => {
    waiting = touch.button === 0 ? touch : undefined;
  };
  canvas.addEventListener("pointerdown", wait, { capture: true });
  pad.addEventListener("beginStroke", () => {
    waiting = undefined;
  });
  canvas.addEventListener("pointermove", (move) => {
    const finger = waiting;
    if (move.pointerId !== finger?.pointerId || distance(move, finger) < REST) return;
    waiting = undefined;
    const strokes = pad.toData();
    if (!isBlot(strokes.at(-1))) return;
    pad.off();
    pad.on();
    redraw(strokes.slice(0, -1));
    canvas.dispatchEvent(finger);
  });
}

function isBlot(stroke?: PointGroup): boolean {
  return stroke?.points.every((point) => distance(point, stroke.points[0]!) < REST) ?? false;
}

function distance(one: { x: number; y: number }, other: { x: number; y: number }): number {
  return Math.hypot(one.x - other.x, one.y - other.y);
}
