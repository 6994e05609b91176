/*
 * Tests in a real browser which card of a carousel can be seen, not just which one it holds as
 * active. Each test gets a new carousel with three cards, hidden at first, so that a card can be
 * chosen before there is anything to scroll.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import "#lib/framework";
import { Component } from "../core/component.ts";
import { viewport } from "../core/viewport.ts";
import { SCROLLS, swipe } from "../testing/finger.ts";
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
  // The topmost element at this point may lie inside a card, hence contains().
  return carousel.getInnerItems().find(({ element }) => element.contains(document.elementFromPoint(x + 9, y + 9)));
};

it("comes on screen with the card that was chosen while it was hidden", async () => {
  carousel.setActiveItem(2);
  carousel.show();
  await vi.waitFor(() => expect(cardInView()?.getItemId()).toBe("c"));
});

it("follows a finger, unless it refuses", SCROLLS, async () => {
  carousel.show();
  const moves = vi.fn();
  carousel.on("activeitemchange", moves);
  const refuse = vi.spyOn(carousel, "onDragStart").mockReturnValue(false);
  await swipe(carousel.element, -250);
  // The answer of onDragStart is kept for the whole touch, so there is one call however many moves
  // the swipe makes.
  expect([refuse.mock.calls.length, cardInView()?.getItemId(), moves.mock.calls.length]).toEqual([1, "a", 0]);
  refuse.mockReturnValue(true);
  await swipe(carousel.element, -250);
  await vi.waitFor(() => expect(moves).toHaveBeenCalledTimes(1));
});
