/*
 * Checks the order, removal and failure rules of the event bus. Every test gets a new bus and an
 * empty list, into which the handlers write their names, so the list shows who was called and in
 * which order.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { Event, EventDispatcher, News } from "#lib/api";

describe("an event bus", () => {
  let bus: EventDispatcher;
  let heard: string[];
  const hear = (name: string) => () => void heard.push(name);

  beforeEach(() => {
    bus = new EventDispatcher();
    heard = [];
  });

  it("serves those who were bound when the event was fired, in that order", () => {
    const second = hear("second");
    bus.bind("SAVED", () => {
      heard.push("first");
      // The running dispatch keeps the list it began with, so "second" is still called and "late"
      // is not; both changes count from the next event on.
      bus.unbind("SAVED", second);
      bus.bind("SAVED", hear("late"));
    });
    bus.bind("SAVED", second, {});
    bus.bind("OPENED", hear("other"));
    bus.triggerEvent(new Event("SAVED"));
    expect(heard).toEqual(["first", "second"]);
    bus.triggerEvent(new Event("SAVED"));
    expect(heard).toEqual(["first", "second", "first", "late"]);
  });

  it("forgets a handler with all its contexts, and a context with all its handlers", () => {
    const screen = {};
    const handler = hear("handler");
    bus.bind("SAVED", handler, screen);
    bus.bind("SAVED", handler);
    bus.bind("SAVED", hear("screen"), screen);
    bus.bind("OPENED", hear("screen"), screen);
    // Removes both bindings of this handler, with and without the screen, though no context is
    // given.
    bus.unbind("SAVED", handler);
    bus.triggerEvent(new Event("SAVED"));
    expect(heard).toEqual(["screen"]);
    bus.unbindContext(screen);
    bus.triggerEvent(new Event("SAVED"));
    bus.triggerEvent(new Event("OPENED"));
    expect(heard).toEqual(["screen"]);
  });

  it("keeps the failure of one object from the others, and gives that of a plain function to whoever asks for something", () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    const fail = () => {
      throw new Error("broken");
    };
    // The empty object matters: with a context, a failure is caught and logged instead of thrown.
    bus.bind("SAVED", fail, {});
    bus.bind("SAVED", hear("next"));
    bus.triggerEvent(new Event("SAVED"));
    expect(heard).toEqual(["next"]);
    expect(log).toHaveBeenCalledOnce();

    // Without a context the failure reaches the sender and ends the dispatch, so "next" is heard
    // again but "last" isn't.
    bus.bind("SAVED", fail);
    bus.bind("SAVED", hear("last"));
    expect(() => bus.triggerEvent(new Event("SAVED"))).toThrow("broken");
    expect(heard).toEqual(["next", "next"]);

    // For News every failure is caught, even that of the plain function, so "last" is reached now.
    bus.triggerEvent(new News("SAVED"));
    expect(heard).toEqual(["next", "next", "next", "last"]);
  });
});
