/*
 * Runs the toolkit's core in a real browser, since focus, layout, dialogs and touch can be judged
 * there by what the page does. `Badge` serves as the sample component: it logs its option changes
 * in `heard` and shows its count as text. Components pass through `make`, which notes them so that
 * they are destroyed after each test, while plain elements that a test adds to the page are
 * removed by the test itself. Containers switch cards in a timer, so the tests check once before
 * and once after a wait of their own.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { page, userEvent } from "vitest/browser";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import { pause, touch } from "../testing/pointers.ts";
import { byId, byItemId, byType } from "./by-id.ts";
import { Component, type ComponentOptions } from "./component.ts";
import { Configurable, type Defaults } from "./configurable.ts";
import { Container, type Item, type ItemSettings } from "./container.ts";
import { isPopupOpen } from "./floating.ts";
import { create, define, isKnown } from "./registry.ts";
import { viewport } from "./viewport.ts";
import "../theme/structure.ts";

interface BadgeOptions extends ComponentOptions {
  count?: number;
  tags?: string[];
}
class Badge extends Component<BadgeOptions> {
  /**
   * `count` is a plain value that runs through both hooks below. `tags` is a list, so each badge
   * has to get a copy of this default.
   */
  static override readonly options: Defaults<Badge> = { ...Component.options, count: 1, tags: [] };

  /**
   * `declare` creates no field. A real one could be set to undefined on each object and would then
   * hide the accessor that `addAccessors` puts on the prototype.
   */
  declare getCount: () => number;
  declare setCount: (count: number) => void;
  declare getTags: () => string[];
  /**
   * Initialised when the base constructor has returned. `updateCount` can push to it during
   * creation because options are set in the completion step, not in the constructor.
   */
  readonly heard: unknown[] = [];

  /**
   * The result is what gets stored and compared with the old value, so -3 counts as 0 from here
   * on.
   */
  protected applyCount(count: number): number {
    return Math.max(count, 0);
  }

  /**
   * `old` is undefined at creation, as no value has been stored by then.
   */
  protected updateCount(count: number, old?: number): void {
    this.heard.push([count, old]);
    this.element.textContent = String(count);
  }
}
// The first name is what `getClassName` returns, the second is the `xtype` that items use.
define("com.tarvonel.client.test.Badge", "test.badge", Badge);
// Items that name no `xtype` are created under this name, which is the default of `defaultType`.
define("com.tarvonel.client.test.Container", "klor.container", Container);

const created: Component[] = [];
/**
 * Hands the component back, so that a call can be wrapped around any expression that creates one.
 */
const make = <T extends Component>(component: T): T => {
  created.push(component);
  return component;
};

afterEach(() => {
  // `splice(0)` empties the list as it hands it out, so a component isn't carried over to the next
  // test. Some have already been destroyed by their test, so `destroy` has to bear a second call.
  for (const component of created.splice(0)) component.destroy();
});

describe("options", () => {
  it("are corrected and shown, also at creation, and only when they change", () => {
    const badge = make(Badge.create({ count: -3 }));
    // -3 was corrected to 0 at creation, so this changes nothing and `updateCount` isn't called.
    // The log therefore has two entries for three values.
    badge.setCount(0);
    badge.setCount(5);
    expect(badge.heard).toEqual([
      [0, undefined],
      [5, 0],
    ]);
    expect([badge.getCount(), badge.element.textContent]).toEqual([5, "5"]);
  });

  it("that are lists belong to each object, and what no option declares becomes a member", () => {
    // `message` is in no `options`, so `__takeMember` puts it on the object. The cast is needed
    // because the type doesn't know it either.
    const [one, two] = [make(Badge.create()), make(Badge.create({ message: "kept" } as BadgeOptions))];
    // Changes the list itself instead of setting a new one. With a shared default, the "x" would
    // turn up in `two` as well.
    one.getTags().push("x");
    expect(two.getTags()).toEqual([]);
    expect(two).toHaveProperty("message", "kept");
  });
});

describe("plug-ins", () => {
  interface PageOptions extends ComponentOptions {
    content?: string;
    title?: string;
  }
  class Page extends Component<PageOptions> {
    static override readonly options: Defaults<Page> = { ...Component.options, content: undefined, title: undefined };

    /**
     * Runs while the page is still being created, so the plug-in has to exist and be initialised
     * by then.
     */
    protected applyContent(content: string): string {
      return this.getPlugin<Builder>("builder")!.build(content);
    }
  }
  class Builder extends Configurable {
    /**
     * The class declares no such option, so the setting `id` becomes a member.
     */
    readonly id!: string;
    #title: unknown;

    init(page: Component): void {
      // `title` comes after `content` in the options and is still pending here. `readOption` sets
      // it first and then returns "Order"; reading the stored value directly would give undefined.
      this.#title = page.readOption("title");
    }

    build(content: string): string {
      return `${this.#title}: ${content}`;
    }
  }
  define("com.tarvonel.client.test.Builder", "test.builder", Builder);

  it("are there when a class sets its own options, and find those that they need", () => {
    const page = make(
      Page.create({ content: "Parts", title: "Order", plugins: [{ type: "test.builder", id: "builder" }] }),
    );
    expect(page.readOption("content")).toBe("Order: Parts");
  });
});

describe("components", () => {
  it("are known by their type names, with and without the prefix of widgets", () => {
    // The last name shows that the prefix alone doesn't make a type known.
    const names = ["com.tarvonel.client.test.Badge", "test.badge", "widget.test.badge", "widget.test.none"];
    expect(names.map(isKnown)).toEqual([true, true, true, false]);
  });

  it("can be derived by modules that know no classes of the language, and then be items of screens", () => {
    // `count` is an option, so the value in the body acts as a setting. `heard` isn't, so a copy
    // of it becomes a member and replaces the list of the field. Members are taken before options
    // are set, which is why "siren" stays at index 0 and the logged changes follow it.
    KLOR.Package("com.example").Class("Alarm", Badge, {
      count: 2,
      heard: ["siren"],
      // No option has this name, so the function stays a method and overrides the hook. `__base`
      // runs the one of `Badge`, which writes "3", and the next line makes it "3!".
      updateCount(this: { __base(...counts: number[]): void; element: Element }, count: number) {
        this.__base(count);
        this.element.textContent += "!";
      },
    });
    const alarm = { xtype: "com.example.Alarm" };
    // An item's own settings win over the class body: the first alarm shows 3, the second keeps
    // the 2 of its class.
    const screen = make(Container.create({ items: [{ ...alarm, count: 3 }, alarm] }));
    expect(screen.getAt(0)?.getClassName()).toBe("com.example.Alarm");
    expect(screen.element.textContent).toBe("3!2!");
    expect(screen.getAt(1)).toHaveProperty("heard.0", "siren");
  });

  it("can be replaced by other modules, however our own code creates them", () => {
    class Bell extends Badge {}
    define("com.example.Bell", "example.bell", Bell);
    // Takes the name that `Bell` already has and derives from it. Creation by class, by type name
    // and by full name must then all lead to the newcomer with its count of 5, while the `xtype`
    // stays the same.
    KLOR.Package("com.example").Class("Bell", Bell, { count: 5 });
    const bells = [Bell.create(), create<Badge>("example.bell"), create<Badge>("com.example.Bell")].map(make);
    expect(bells.map((bell) => [bell.getCount(), bell.xtype])).toEqual(Array(3).fill([5, "example.bell"]));
  });

  it("are complete for the rest of a constructor that was written without `class`", () => {
    type Plain = Badge & { __base(settings: object): void; said?: string };
    const members = {
      __constructor(this: Plain, settings: object) {
        // Once this returns, the options have to be set, since the next line reads one. `count` is
        // set after `html`, so the text is "3" and no longer "siren".
        this.__base({ ...settings, html: "siren" });
        this.said = `${this.getCount()} ${this.element.textContent}`;
        // Has to survive the rest of the creation. Completion does its work once; a second run
        // would set the count back to 3.
        this.setCount(5);
      },
    };
    const base = KLOR.Package("com.example").Class("Loud", Badge, members);
    // These options list `volume` alone. `count` still works, because `optionsOf` merges the
    // options of the base classes in, and the constructor of the base runs for this class too.
    KLOR.Package("com.example").Class("Louder", base, {}, { options: { volume: 11 } });
    const loud = make(create("com.example.Louder", { count: 3 })) as Plain & { getVolume(): number };
    expect([loud.said, loud.getCount(), loud.getVolume()]).toEqual(["3 3", 5, 11]);
  });

  it("follow the screen when it turns, but not when a keyboard takes a part of it", async () => {
    const responsiveConfig = { wideScreen: { width: "50%" }, narrowScreen: { width: "100%" } };
    const field = make(Badge.create({ responsiveConfig }));
    const input = document.body.appendChild(document.createElement("input"));
    const widths = [field.getWidth()];
    input.focus();
    // Now taller than wide, but a text field has the focus, as when a keyboard comes up. The width
    // has to stay at 50%.
    await page.viewport(1180, 1200);
    widths.push(field.getWidth());
    // The width of the window changes as well, from 1180 to 820. That is a turn, even though the
    // field still has the focus.
    await page.viewport(820, 1180);
    widths.push(field.getWidth());
    input.remove();
    await page.viewport(1180, 820);
    // The widths are compared after this wait, so a failure there shows all three at once.
    await vi.waitFor(() => expect(field.getWidth()).toBe("50%"));
    expect(widths).toEqual(["50%", "50%", "100%"]);
  });

  it("let no key through under a mask, even if they are enabled meanwhile, nor while they are disabled", () => {
    // Two independent reasons make the element inert. Each is lifted once while the other still
    // holds, and the element becomes usable when both are gone.
    const list = make(Badge.create({ disabled: true, masked: {} }));
    list.enable();
    expect(list.element.inert).toBe(true);
    list.disable();
    list.setMasked(false);
    expect(list.element.inert).toBe(true);
    list.enable();
    expect(list.element.inert).toBe(false);
  });

  it("get ids of their own, and are found until they are gone", () => {
    const first = make(Badge.create({ itemId: "badge" }));
    const second = make(Badge.create({ itemId: "badge", id: "a.b" }));
    expect(first.getId()).toMatch(/^x-test-badge-\d+$/);
    // The dot matters: as a selector, `#a.b` would mean an element "a" with the class "b". An item
    // id may be shared, so its lookup gives a list.
    expect([byId("a.b"), byItemId("badge")]).toEqual([second, [first, second]]);
    // Both badges have logged the same first change, so their lists are equal in content. Finding
    // just the second shows that members are compared by identity.
    expect(byType("test.badge", { heard: second.heard })).toEqual([second]);
    // Two components may have the same id for a while, as when a screen is replaced by its
    // successor. The newer one is found, and the older one again once the newer is gone.
    const newer = make(Badge.create({ id: "a.b" }));
    expect(byId("a.b")).toBe(newer);
    newer.destroy();
    expect(byId("a.b")).toBe(second);
  });

  it("tell their events in order, and a listener before the step can refuse it", () => {
    const badge = make(Badge.create());
    const heard: string[] = [];
    // `void` drops the number that `push` returns, so the step gives back undefined.
    const step = () => void heard.push("step");
    // Added first but heard last, so the order comes from the option and not from the time of
    // adding.
    badge.on("tap", () => heard.push("after"), undefined, { order: "after" });
    badge.on("tap", () => heard.push("listener"));
    badge.fireAction("tap", [badge], step);
    // Refuses the second of the three calls, which leaves no entry at all, and is then gone
    // because of `single`. The log holds the first and the third call.
    badge.on("tap", () => false, undefined, { order: "before", single: true });
    badge.fireAction("tap", [badge], step);
    badge.fireAction("tap", [badge], step);
    expect(heard).toEqual(["step", "listener", "after", "step", "listener", "after"]);
  });

  it("go on when one who listens fails, and tell the others", () => {
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    const badge = make(Badge.create());
    const heard = vi.fn();
    badge.on("read", () => {
      throw new Error("broken");
    });
    badge.on("read", heard);
    // An exception isn't a refusal: `fire` returns false when a listener returns false.
    expect(badge.fire("read")).toBe(true);
    expect(heard).toHaveBeenCalledOnce();
    log.mockRestore();
  });

  it("tell everything that they stand in, once, of events that climb", () => {
    const heard = vi.fn();
    const panel = make(Container.create({ items: { xtype: "klor.container", items: [{ xtype: "test.badge" }] } }));
    const badge = panel.down<Badge>("test.badge")!;
    panel.on("state", heard);
    // Bubbling isn't enabled yet, so the panel must not hear this one.
    badge.fire("state", 1);
    badge.enableBubble("state");
    // Both the badge and the container around it now pass the event on. The panel still has to
    // hear it once, not once for each of them.
    badge.parent!.enableBubble("state");
    badge.fire("state", 2);
    expect(heard.mock.calls).toEqual([[2]]);
  });
});

describe("containers", () => {
  it("keep docked items at their edges, the first one outermost", () => {
    // Gives the item ids top0, top1, left2 and bottom3, so that the places below can be told
    // apart.
    const docked = ["top", "top", "left", "bottom"].map((edge, index) => ({ docked: edge, itemId: `${edge}${index}` }));
    const panel = make(
      Container.create({
        width: 300,
        height: 200,
        layout: "fit",
        defaults: { xtype: "test.badge", width: 20, height: 20 } as ItemSettings,
        items: [...docked, { itemId: "content", width: "", height: "" }] as Item[],
      }),
    );
    document.body.append(panel.element);
    const corner = panel.element.getBoundingClientRect();
    const places = panel.getItems().map((item) => {
      const { x, y } = item.element.getBoundingClientRect();
      return [item.getItemId(), x - corner.x, y - corner.y];
    });
    // Two bars of 20 at the top put the left item at 40, and the bottom one starts at 200 - 20 =
    // 180. The content begins right of the left item and below both bars, at 20 and 40.
    expect(places).toEqual([
      ["top0", 0, 0],
      ["top1", 0, 20],
      ["left2", 0, 40],
      ["bottom3", 0, 180],
      ["content", 20, 40],
    ]);
    expect(panel.getInnerItems().map((item) => item.getItemId())).toEqual(["content"]);
  });

  it("leave nothing behind when they are destroyed", () => {
    const before = document.querySelectorAll("*").length;
    // Not wrapped in `make`, as being destroyed is what this test is about.
    const panel = Container.create({ items: [{ xtype: "test.badge", itemId: "inner" }] });
    document.body.append(panel.element);
    const inner = panel.down("#inner")!;
    panel.destroy();
    expect([inner.isDestroyed, byItemId("inner"), document.querySelectorAll("*").length]).toEqual([true, [], before]);
  });

  it("tell cards that they go and come, once the call is over", async () => {
    const heard: string[] = [];
    const cards = make(
      Container.create({ layout: "card", items: ["a", "b"].map((itemId) => ({ xtype: "test.badge", itemId })) }),
    );
    // The first card became active during creation, before these listeners were added.
    for (const card of cards.getInnerItems()) {
      card.on("show", () => heard.push(`show ${card.getItemId()}`));
      card.on("hide", () => heard.push(`hide ${card.getItemId()}`));
    }
    cards.setActiveItem(1);
    // "b" is already the active item, so this returns false and starts no second switch.
    cards.setActiveItem(1);
    heard.push("returned");
    expect(cards.getActiveItem()?.getItemId()).toBe("b");
    // This timer is set after the one in `setActiveItem` and with the same delay, so it ends after
    // the switch.
    await new Promise((done) => setTimeout(done));
    expect(heard).toEqual(["returned", "hide a", "show b"]);
  });

  it("switch to a card by its id or settings, unless the card refuses", () => {
    const heard: string[] = [];
    const card = (itemId: string) => ({
      xtype: "test.badge",
      itemId,
      listeners: {
        beforeactivate: () => itemId !== "locked",
        activate: () => heard.push(`+${itemId}`),
        deactivate: () => heard.push(`-${itemId}`),
      },
    });
    const cards = make(Container.create({ layout: "card", items: ["a", "b", "locked"].map(card) }));
    // Gives false for a refused or impossible switch, otherwise the card that is now active.
    // Settings create a new card, which lands at position 3 behind the existing ones.
    const shown = ["b", "locked", "unknown", null, card("c")].map(
      (each) => cards.setActiveItem(each) && cards.getActiveItem(),
    );
    expect(shown).toEqual([cards.getAt(1), false, false, false, cards.getAt(3)]);
    // There is no "+a", because the first card of a new container becomes active without events.
    // "locked" refuses before `deactivate` is fired, so "b" hears nothing of that attempt.
    expect(heard).toEqual(["-a", "+b", "-b", "+c"]);
  });

  it("tell a card that goes for good, also before its turn, and none that was never on screen", async () => {
    const heard: string[] = [];
    const card = (itemId: string) => ({
      xtype: "test.badge",
      itemId,
      listeners: { show: () => heard.push(`show ${itemId}`), hide: () => heard.push(`hide ${itemId}`) },
    });
    const cards = make(Container.create({ layout: "card", items: ["a", "b", "c"].map(card) }));
    cards.setActiveItem(1);
    // The timer that would hide "a" hasn't run yet. The card is told as it is destroyed, and
    // `__switchCards` then skips it, so "hide a" appears once.
    cards.getAt(0)!.destroy();
    await new Promise((done) => setTimeout(done));
    // "b" is on screen and gets its "hide". "c" has been hidden since it was added, so it stays
    // silent.
    cards.removeAll();
    expect(heard).toEqual(["hide a", "show b", "hide b"]);
  });

  it("lose only the card that ends itself as it goes", () => {
    const cards = make(
      Container.create({ layout: "card", items: ["a", "b", "c"].map((itemId) => ({ xtype: "test.badge", itemId })) }),
    );
    const first = cards.getAt(0)!;
    // `remove` hides the card first, and this listener then takes it out of the container. An
    // index looked up before that would now point to "b", which is why `remove` looks it up
    // afterwards.
    first.on("hide", () => first.destroy());
    cards.remove(first, false);
    expect(cards.getInnerItems().map((item) => item.getItemId())).toEqual(["b", "c"]);
  });
});

describe("floating components", () => {
  beforeEach(() => void viewport());

  it("may end themselves as soon as they are hidden", () => {
    const panel = make(Badge.create({ centered: true, modal: true, width: 100, height: 40 }));
    // `hide` is still running when this destroys the panel, so the rest of it has to cope with a
    // destroyed component.
    panel.on("hide", () => panel.destroy());
    panel.show();
    expect(panel.isDestroyed).toBe(false);
    panel.hide();
    expect([panel.isDestroyed, document.querySelector("dialog")]).toEqual([true, null]);
  });

  it("are something to wait for until they are closed, but not if they only tell something", () => {
    const hint = make(Badge.create({ left: 300, top: 300 })).show();
    const menu = make(Badge.create({ left: 0, top: 0, hideOnMaskTap: true }));
    // The entries are evaluated from left to right, so each call changes the state that the next
    // check sees. The hint is open all the while and doesn't count, as it neither blocks the page
    // nor waits for a tap.
    const waits = [isPopupOpen(), menu.show() && isPopupOpen(), menu.hide() && isPopupOpen()];
    expect([waits, hint.isHidden()]).toEqual([[false, true, false], false]);
  });

  it("stay for as long as they refuse the Escape key", async () => {
    const popup = make(Badge.create({ centered: true, modal: true, width: 100, height: 40 }));
    const refuse = vi.fn(() => false);
    popup.on("escape", refuse);
    popup.show();
    // Once isn't enough: browsers may let a page cancel the closing of a dialog once and close it
    // at the next Escape if nothing else was pressed or tapped in between.
    for (const times of [1, 2, 3]) {
      await userEvent.keyboard("{Escape}");
      await new Promise((told) => setTimeout(told, 50));
      expect(refuse).toHaveBeenCalledTimes(times);
    }
    // `:modal` matches just while the dialog is open as a modal one, so this also rules out a
    // dialog that was closed and merely left in the page.
    expect(popup.element.closest("dialog")!.matches(":modal")).toBe(true);
  });

  it("give the keyboard back to where they were opened, also when their own button has lost it", async () => {
    const opener = viewport().element.appendChild(document.createElement("button"));
    opener.focus();
    const dialog = make(Badge.create({ centered: true, modal: true, width: 100, height: 40 }));
    const apply = dialog.element.appendChild(document.createElement("button"));
    dialog.show();
    expect(document.activeElement).toBe(apply);
    // The browser takes the focus from a disabled button and leaves it on the body, though not at
    // once. `hide` therefore can't rely on finding the focus inside the dialog.
    apply.disabled = true;
    await vi.waitFor(() => expect(document.activeElement).toBe(document.body));
    dialog.hide();
    expect(document.activeElement).toBe(opener);
    opener.remove();
  });

  it("can be touched beside a part of a dialog", () => {
    const dialog = make(Badge.create({ centered: true, modal: true, width: 100, height: 40 }));
    dialog.show();
    const panel = make(Badge.create({ left: 0, width: 100, height: 40 }));
    panel.showBy(dialog, "tl-bl?");
    const { x, y } = panel.element.getBoundingClientRect();
    // While a modal dialog is open, the page outside it can't be hit. The panel is found here only
    // if it stands where the dialog doesn't block it.
    expect(document.elementFromPoint(x + 5, y + 5)).toBe(panel.element);
  });

  it("stand beside their target and stay on the screen", async () => {
    const target = make(Badge.create({ width: 50, height: 20, style: "position: fixed; left: 0; top: 100px" }));
    document.body.append(target.element);
    const panel = make(Badge.create({ left: 0, width: 100, height: 40 }));
    panel.showBy(target, "tl-bl?");
    const { x, y } = panel.element.getBoundingClientRect();
    // The target ends at 100 + 20 = 120, where the panel starts. Its left edge would be at 0 but
    // is kept 8 pixels from the edge of the screen.
    expect([Math.round(x), Math.round(y)]).toEqual([8, 120]);
  });

  it("leave no one standing before them when the screen that has them goes", async () => {
    const screen = make(Container.create({ items: [{ xtype: "test.badge", centered: true, modal: true }] }));
    viewport().add(screen);
    const popup = screen.getAt(0)!;
    popup.show();
    // The popup has to survive the first frames after opening, so that the hiding below can be put
    // down to the screen.
    await new Promise((painted) => setTimeout(painted, 50));
    expect(popup.isHidden()).toBe(false);
    screen.hide();
    await vi.waitFor(() => expect([popup.isHidden(), document.querySelector("dialog")]).toEqual([true, null]));
  });

  it("leave the place that they had, and go with what they stand beside", async () => {
    const row = make(Container.create({ items: [{ xtype: "test.badge" }, { xtype: "test.badge" }] }));
    document.body.append(row.element);
    const [target, panel] = row.getInnerItems();
    panel!.showBy(target!, "tl-bl");
    expect(panel!.element.getBoundingClientRect().y).toBe(target!.element.getBoundingClientRect().bottom);
    // Hides the target along with the row. The panel isn't told directly in this call, so the test
    // waits for it to follow.
    row.hide();
    await vi.waitFor(() => expect(panel!.isHidden()).toBe(true));
  });

  it("take the tap that closes them, so that it does nothing else", async () => {
    const tapped = vi.fn();
    const button = viewport().element.appendChild(document.createElement("button"));
    button.addEventListener("click", tapped);
    const panel = make(Badge.create({ left: 300, top: 300, hideOnMaskTap: true, width: 100, height: 40 }));
    panel.show();
    const question = make(Badge.create({ centered: true, modal: true, width: 100, height: 40 }));
    question.element.addEventListener("click", tapped);
    question.show();
    // The question lies above the panel, so a tap on it isn't a tap beside the panel: the panel
    // stays and the click counts.
    await userEvent.click(question.element);
    expect([panel.isHidden(), tapped.mock.calls.length]).toEqual([false, 1]);
    question.hide();
    // This tap closes the panel and is used up by that, so the count stays at 1. The same tap on
    // the button counts again once nothing is open.
    await userEvent.click(button);
    expect([panel.isHidden(), tapped.mock.calls.length]).toEqual([true, 1]);
    await userEvent.click(button);
    expect(tapped).toHaveBeenCalledTimes(2);
    button.remove();
  });

  it("keep the second of two quick taps from what the first has opened or uncovered", async () => {
    const tapped = vi.fn();
    // Assigning a string to `style` sets its `cssText`. Both the button and the checkbox fill the
    // screen, so whichever is uppermost gets a tap in the middle.
    const style = "position: fixed; inset: 0; width: 100%";
    const button = viewport().element.appendChild(Object.assign(document.createElement("button"), { style }));
    const question = make(Badge.create({ centered: true, modal: true, width: 100, height: 40 }));
    const tick = question.element.appendChild(
      Object.assign(document.createElement("input"), { type: "checkbox", style }),
    );
    question.element.addEventListener("click", () => {
      tapped("question");
      question.hide();
    });
    button.addEventListener("click", () => {
      tapped("button");
      question.show();
    });
    const tapTwice = () => userEvent.dblClick(document.body, { position: { x: innerWidth / 2, y: innerHeight / 2 } });
    // The first tap opens the question, and the second lands on the checkbox that now lies under
    // the finger. It must not tick it.
    await tapTwice();
    expect([tapped.mock.calls, tick.checked]).toEqual([[["button"]], false]);
    // Separates the two pairs, so that the next tap counts as a first one. It then closes the
    // question, and its second must not reach the button underneath.
    await new Promise((resolve) => setTimeout(resolve, 400));
    await tapTwice();
    expect(tapped.mock.calls).toEqual([["button"], ["question"]]);
    button.remove();
  });

  // `away` is the distance in pixels between the two taps, and `heard` lists the buttons that get
  // a click. At the same spot, the second tap is dropped unless the new button has the same text
  // or the back icon; 11 pixels away it counts.
  it.each([
    { second: "keep a double tap's second from the button", next: "New", away: 0, heard: ["Save"] },
    { second: "leave a tap that aims at the button", next: "Actions", away: 11, heard: ["Save", "Actions"] },
    { second: "count both taps where the same one is drawn anew", next: "Save", away: 0, heard: ["Save", "Save"] },
    {
      second: "count both taps on the way back",
      next: "Calendar",
      away: 0,
      icon: "icon-back",
      heard: ["Save", "Calendar"],
    },
  ])("$second that has taken the place of the first: $next", async ({ next, away, icon = "", heard }) => {
    await pause(300);
    const tapped: string[] = [];
    const bar = viewport().element.appendChild(document.createElement("div"));
    for (const name of ["Save", next]) {
      const style = "position: fixed; inset: 0; width: 100%";
      const button = Object.assign(document.createElement("button"), { style, textContent: name });
      button.appendChild(document.createElement("span")).className = icon;
      button.addEventListener("click", () => {
        tapped.push(name);
        button.remove();
      });
      // Each button goes in front of the one before, so "Save" is last in the bar and painted on
      // top. Removing it uncovers the next one at the same spot.
      bar.prepend(button);
    }
    const start = Date.now();
    // The second finger comes down 180 ms after the first, 140 ms after that was lifted.
    for (const [time, x] of [
      [start, 100],
      [start + 180, 100 + away],
    ] as const) {
      await touch("touchStart", time, x, 100);
      await touch("touchEnd", time + 40);
    }
    await pause(50);
    expect(tapped).toEqual(heard);
    bar.remove();
  });

  it("take two quick taps on a row for one, and keep the second from what a heading has made room for", async () => {
    const tapped: string[] = [];
    const list = viewport().element.appendChild(document.createElement("div"));
    list.style.cssText = "position: fixed; inset: 0";
    list.innerHTML = `<div>Parts</div><button>Pump</button><div class="x-row">manual.pdf <button>+</button><span class="x-expander">></span></div>`;
    const [heading, line, row] = [...list.children] as HTMLElement[];
    for (const element of list.querySelectorAll<HTMLElement>("*")) {
      element.style.cssText = "display: block; height: 60px";
      // Clicks that bubble up from a child are left out, so each tap is logged under the element
      // that it hit.
      element.addEventListener(
        "click",
        (event) => event.target === element && tapped.push(element.firstChild!.textContent!),
      );
    }
    // Moves the list up by the height of one row, so "Pump" comes to lie where the heading was
    // tapped.
    heading!.addEventListener("click", () => Object.assign(list.style, { top: "-60px" }));
    const tapTwice = async (element: Element) => {
      await pause(300); // otherwise, these would count as further taps of the last finger
      // Measured once for both taps: the second hits the same point of the screen, whatever has
      // moved there meanwhile.
      const { x, y } = element.getBoundingClientRect();
      const start = Date.now();
      for (const time of [start, start + 180]) {
        await touch("touchStart", time, x + 20, y + 10);
        await touch("touchEnd", time + 40);
        await pause(20);
      }
    };
    await tapTwice(heading!);
    await tapTwice(row!);
    for (const control of row!.children) await tapTwice(control);
    await tapTwice(line!);
    // The heading and the row count once, and "Pump" gets nothing from the second tap on the
    // heading. The controls in the row and the plain button count both taps.
    expect(tapped).toEqual(["Parts", "manual.pdf ", "+", "+", ">", ">", "Pump", "Pump"]);
    list.remove();
  });

  it.each([
    { finger: "trembles", after: 80, taps: ["button"] },
    { finger: "trembles over a slider", after: 80, taps: ["button"], type: "range" },
    { finger: "taps twice", after: 180, taps: ["button", "way back"] },
  ])("have an entry for whoever taps twice: a finger that $finger reaches $taps", async ({ after, taps, type }) => {
    await pause(300); // otherwise, these would count as further taps of the last finger
    const tapped: string[] = [];
    const style = "position: fixed; inset: 0; width: 100%";
    const button = viewport().element.appendChild(Object.assign(document.createElement("button"), { style }));
    // The class lets the menu take a second tap that would otherwise be dropped, provided that it
    // doesn't come too soon: after 180 ms it counts, after 80 ms it doesn't.
    const menu = make(Badge.create({ centered: true, modal: true, width: 100, height: 40, cls: "x-second-tap" }));
    const slider = Object.assign(document.createElement("input"), { type, value: "0", style });
    slider.addEventListener("input", () => tapped.push("slider"));
    // The slider fills the screen, so the second touch lands on it. If that moved it, "slider"
    // would appear in the log.
    if (type) menu.element.append(slider);
    menu.element.addEventListener("click", () => tapped.push("way back"));
    button.addEventListener("click", () => {
      tapped.push("button");
      menu.show();
    });
    const start = Date.now();
    for (const time of [start, start + after]) {
      await touch("touchStart", time, innerWidth / 2, innerHeight / 2);
      await touch("touchEnd", time + 40);
    }
    await pause(50);
    expect(tapped).toEqual(taps);
    button.remove();
  });

  it("go when somebody taps beside them, if they may, and can come again", () => {
    const panel = make(Badge.create({ centered: true, modal: true, hideOnMaskTap: true, width: 100, height: 40 }));
    panel.show();
    // The element around the panel, which catches taps beside it.
    const mask = panel.element.parentElement!;
    // This click bubbles up to the mask too, so the mask has to tell it from one on itself.
    panel.element.click();
    expect(panel.isHidden()).toBe(false);
    mask.click();
    expect([panel.isHidden(), mask.isConnected]).toEqual([true, false]);
    // Hiding has taken the mask out of the page, so showing has to put the panel back in.
    panel.show();
    expect(panel.element.isConnected).toBe(true);
  });
});
