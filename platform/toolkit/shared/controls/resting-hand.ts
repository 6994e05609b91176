import type SignaturePad from "signature_pad";
import type { PointGroup } from "signature_pad";

/** Pixels. A touch that moves less than this is a hand that rests on the glass. */
const REST = 12;

/**
 * Lets people sign who rest their hand on the glass first. The pad follows only the first touch, so this makes it follow the
 * moving finger instead of the hand. The pad is then drawn again without the blot that the hand has left.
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
