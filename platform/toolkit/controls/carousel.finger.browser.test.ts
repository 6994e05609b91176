/*
 * Tests a carousel in a real browser with swipes, interrupted scrolls and cards that change during
 * a move. What counts is the card found on screen and the number of "activeitemchange" events,
 * since a scroll that ends on the wrong card could activate it and fire once more. Scrolling takes
 * time, so the tests poll for its result.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import "#lib/framework";
import { Component } from "../core/component.ts";
import { viewport } from "../core/viewport.ts";
import { pause, swipe } from "../testing/pointers.ts";
import "../theme/structure.ts";
import { Carousel } from "./carousel.ts";

let carousel: Carousel;

beforeEach(() => {
  const items = ["a", "b", "c"].map((itemId) => Component.create({ itemId, height: 200 }));
  carousel = viewport().add(Carousel.create({ items, width: 300, height: 200, hidden: true }));
});
afterEach(() => viewport().removeAll());

const cardInView = () => {
  const { x, y } = carousel.element.getBoundingClientRect();
  return carousel.getInnerItems().find(({ element }) => element.contains(document.elementFromPoint(x + 9, y + 9)));
};

it("comes on screen with the card that was chosen while it was hidden", async () => {
  carousel.setActiveItem(2);
  carousel.show();
  await vi.waitFor(() => expect(cardInView()?.getItemId()).toBe("c"));
});

it("follows a finger, unless it refuses", async () => {
  carousel.show();
  const moves = vi.fn();
  carousel.on("activeitemchange", moves);
  const refuse = vi.spyOn(carousel, "onDragStart").mockReturnValue(false);
  await swipe(carousel.element, -250);
  expect([refuse.mock.calls.length, cardInView()?.getItemId(), moves.mock.calls.length]).toEqual([1, "a", 0]);
  refuse.mockReturnValue(true);
  await swipe(carousel.element, -250);
  await vi.waitFor(() => expect(moves).toHaveBeenCalledTimes(1));
});

it("brings a card into place that something has stopped on its way", async () => {
  carousel.show();
  const cards = carousel.element.querySelector<HTMLElement>(".x-inner")!;
  cards.style.scrollSnapType = "none"; // as in a browser that is busy with another scroll
  // 77 of 300 pixels still rounds to the first card, so no other card is activated; the timer that
  // starts when scrolling ends has to bring it back.
  cards.scrollLeft = 77;
  await vi.waitFor(() => expect(cards.scrollLeft).toBe(77));
  await vi.waitFor(() => expect(cards.scrollLeft).toBe(0));
});

it.each([
  ["next", "c", 0, 3],
  ["previous", "a", 2, 0],
] as const)("moves on by one card while cards come and go at its sides: %s", async (step, shown, goes, comes) => {
  carousel.show();
  await swipe(carousel.element, -200); // after a first swipe, the browser scrolls independently of scripts
  await expect.poll(() => carousel.getActiveItem()?.getItemId()).toBe("b");
  // Listens only now, so that the change made by the first swipe isn't counted. The event fires
  // inside next() or previous(), just after the scroll has been started, so the cards change while
  // it is under way.
  const moves = vi.fn(() => {
    // Looked up before the insertion, which may shift positions: with a new card at 0, position 2
    // would be "b" instead of "c".
    const farthest = carousel.getAt(goes)!;
    carousel.insert(comes, Component.create({ itemId: "new", height: 200 }));
    carousel.remove(farthest);
  });
  carousel.on("activeitemchange", moves);
  carousel[step]();
  // This key must not count as a sideways move, or the carousel would take the scroll for the
  // user's own and could activate a card on the way.
  carousel.innerElement.dispatchEvent(new KeyboardEvent("keydown", { key: "Home" })); // scrolls within the card
  await expect.poll(() => cardInView()?.getItemId()).toBe(shown);
  // Longer than the 300 milliseconds after which a stray card is straightened, so a late
  // correction would show here.
  await pause(500);
  expect([cardInView()?.getItemId(), moves.mock.calls.length]).toEqual([shown, 1]);
});
