/*
 * Exercises the console's history, texts, grouped requests and connection watch through their
 * public methods. The history tests log the events that a `StateService` sends and compare the end
 * of that log. The request tests use a small bus that answers one request at once and the other
 * from a timer. The connection test replaces the device's answer and runs on fake timers, which it
 * gives back at the end.
 */
import { describe, expect, it, vi } from "vitest";
import "#lib/framework";
import { Event, EventDispatcher } from "#lib/api";
import { Deferred } from "#lib/utils";
import { ConnectionUtil } from "./utils/connection-util.ts";
import { ConnectionWatch } from "./utils/connection-watch.ts";
import { EventCollection, type EventCollectionItem } from "./utils/event-collection.ts";
import { type NavigationState, StateService } from "./utils/state-service.ts";
import { TranslationService } from "./utils/translation-service.ts";

describe("the console's history", () => {
  // Hears only what happens after the call, so a test that binds after its first push starts with
  // an empty log.
  const heard = (states: StateService) => {
    const log: string[] = [];
    for (const type of ["STATE_CHANGE", "STATE_MODIFIED", "STATE_DESTROYED"]) {
      states.bind(type, ({ data }: Event<NavigationState>) => log.push(`${type} ${data?.view}`));
    }
    return log;
  };

  it("goes back and forth, and ends a state only when another takes its place", () => {
    const states = new StateService();
    const log = heard(states);
    for (const view of ["home", "list", "record"]) states.pushState({ view });
    states.back();
    // From index 1 this would lead to -4, where no state is, so nothing moves and no event is
    // sent.
    states.go(-5);
    expect(states.getState()?.view).toBe("list");
    // Moves on to index 2, where "record" still lies after going back. It is overwritten there,
    // and its end is told before the change.
    states.pushState({ view: "other" });
    expect(log.slice(-3)).toEqual(["STATE_CHANGE list", "STATE_DESTROYED record", "STATE_CHANGE other"]);
    expect(states.getPriorState()?.view).toBe("list");
    states.reset();
    expect(log.slice(-3)).toEqual(["home", "list", "other"].map((view) => `STATE_DESTROYED ${view}`));
    expect(states.getState()).toBeUndefined();
  });

  it("changes the current state in place, silently if told so", () => {
    const states = new StateService();
    states.pushState({ view: "home" });
    const log = heard(states);
    states.modifyState({ windowTitle: "Today", stateParameters: { noEvent: true } });
    expect(log).toEqual([]);
    expect(states.modifyState({ subTitle: "Friday" })).toMatchObject({
      view: "home",
      windowTitle: "Today",
      subTitle: "Friday",
    });
    expect(log).toEqual(["STATE_MODIFIED home"]);
  });
});

describe("texts", () => {
  it("prefer common tags, reach other dictionaries, and fall back to what the screen says", () => {
    const service = new TranslationService();
    // Asked for before any tags exist: `setData` must fill this same object rather than make a new
    // one.
    const held = service.getDictionary("IPAD");
    service.setData([
      { module_id: "IPAD", tag_id: "TAG1", value: "Eigener" },
      { module_id: "IPAD", tag_id: "TAG2", value: "Heute" },
      { module_id: "COMMON", tag_id: "TAG1", value: "Gemeinsamer" },
      { module_id: "COMMON", tag_id: "Save", value: "Speichern" },
    ]);
    expect(held.T("TAG1")).toBe("Gemeinsamer");
    // Plain objects inherit a property of this name, so the lookup has to consider own properties
    // only.
    expect(held.T("constructor", "Default")).toBe("Default");
    // With this key the text itself serves as the tag: "Save" is found among the common texts,
    // "Cancel" isn't and comes back unchanged.
    expect(["Save", "Cancel"].map((text) => held.T("TODO", text))).toEqual(["Speichern", "Cancel"]);
    expect(held.T("TAG3", "Save")).toBe("Save"); // the org has left this one in English
    // The point sends the key to the service, which asks dictionary "IPAD" for "TAG2" although
    // "OTHER" is empty.
    expect(service.getDictionary("OTHER").T("IPAD.TAG2", "Today")).toBe("Heute");
  });
});

describe("requests in a row", () => {
  const collect = (isFailing: boolean) => {
    const bus = new EventDispatcher();
    const answer = ({ data }: Event) => (data as { responder: EventCollectionItem }).responder;
    // Answers while `triggerAll` is still sending, so the count of open requests must already
    // include "LATER".
    bus.bind("NOW", (asked) => answer(asked).result("now"));
    bus.bind("LATER", (asked) => {
      setTimeout(() => (isFailing ? answer(asked).fault() : answer(asked).result("later")));
    });
    // Each event needs a data object, because its collection item writes itself into it as the
    // responder.
    return new EventCollection(
      bus,
      ["NOW", "LATER"].map((type) => new Event(type, undefined, {})),
    );
  };

  it("are answered together, whatever the order of the answers", async () => {
    const collection = await new Promise<EventCollection>((done) => collect(false).triggerAll(done));
    expect(collection.items().map(({ response }) => response)).toEqual(["now", "later"]);
  });

  it("report the one that fails", async () => {
    const failed = await new Promise((done) => {
      collect(true).triggerAll(
        () => done("answered"),
        undefined,
        (_collection, item) => done(item.type()),
      );
    });
    expect(failed).toBe("LATER");
  });
});

it("looks for a connection once a second, however often a screen was left and shown again meanwhile", async () => {
  vi.useFakeTimers();
  const looks = vi.spyOn(ConnectionUtil, "checkConnectivity").mockReturnValue(new Deferred<string>().resolve("true"));
  const watch = new ConnectionWatch(() => undefined);
  // Each stop makes the answer still on its way to the earlier start count for nothing, so only
  // the last start sets a timer.
  for (let times = 0; times < 3; times++) {
    watch.stop();
    watch.start();
  }
  // Forgets the looks made by the starts themselves. The 2500 ms that follow then hold two, at
  // 1000 and 2000.
  looks.mockClear();
  await vi.advanceTimersByTimeAsync(2500);
  expect(looks).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});
