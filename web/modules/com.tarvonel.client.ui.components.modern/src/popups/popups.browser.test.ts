/*
 * Runs messages, notices, dialogs, pickers, the explorer's window and the waiting mask in a real
 * browser, with a close look at what taps and the back key do to them. The viewport reports with
 * transientState what opens and closes, and the hooks keep these reports in the list open, which
 * starts empty in each case. pressBack takes the last entry and calls its handler, so the list
 * also shows whether a popup has signed off or entered itself again. Several cases wait for a
 * fixed time, because a tap that comes too early is ignored.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { cdp, page, userEvent } from "vitest/browser";
import { KLOR } from "#lib/utils";
import type { TransientState } from "#toolkit/core/floating";
import { NotificationManager } from "#toolkit/shared/notifications";
import { mouse, openPicker } from "#toolkit/testing/pointers";
import { byId, byItemId, type Component, type PickerField, type TextField, viewport } from "#toolkit/toolkit";
import { clearScreen, prepareWidgets, show } from "../testing/page.ts";

/** Does what the console does: it keeps a list of open popups, and the back key closes the last one. */
let open: TransientState[] = [];
/**
 * The entry leaves the list before its handler runs, so a popup that wants to stay has to report
 * itself as open again. Something must be open: with an empty list this throws.
 */
const pressBack = () => {
  const { handler, scope } = open.pop()!;
  handler!.call(scope);
};

beforeAll(prepareWidgets);
// The listener is added for each case, because the hook after it removes all listeners of the
// viewport.
beforeEach(() => {
  open = [];
  viewport().on("transientState", (state: TransientState) => {
    // A popup is taken out by its state object and not by its position, since popups needn't close
    // in the order in which they opened. After pressBack the entry is already gone, and the filter
    // changes nothing.
    if (state.type === "open") open.push(state);
    else open = open.filter((each) => each.state !== state.state);
  });
});
// Popups that go with the screen can still report it, as the listeners are removed afterwards. If
// they stayed, the next case would enter each popup twice.
afterEach(() => {
  clearScreen();
  viewport().clearListeners();
});

/**
 * Looks through the buttons of all dialogs in the page for exactly this text; the first match is
 * clicked.
 */
const press = (name: string) =>
  userEvent.click([...document.querySelectorAll("dialog button")].find((button) => button.textContent === name)!);

describe("a message", () => {
  it("answers with the pressed button once it is gone", async () => {
    const asked = KLOR.Msg.confirm({ text: "Delete <b>this</b>?", itemId: "question" });
    // The text is taken as HTML, so the b element has to exist in the message.
    expect([byItemId("question").length, document.querySelector(".x-message b")?.textContent]).toEqual([1, "this"]);
    await press("Yes");
    // The array is filled from left to right, so the box and the list are looked at only after the
    // answer has come. The answer is the button's name YES, not its text.
    expect([await asked, byItemId("question").length, open.length]).toEqual(["YES", 0, 0]);
  });

  it("takes what is typed, and what it began with from who leaves by the back key", async () => {
    const handler = vi.fn();
    const heard = vi.fn();
    KLOR.Msg.prompt({ text: "Reason", defaultValue: "abc", handler }).done(heard);
    pressBack();
    // Leaving by the back key gives an empty button name together with the default value, and the
    // handler isn't called at all.
    await vi.waitFor(() => expect(heard).toHaveBeenCalledWith("", "abc"));
    expect(handler).not.toHaveBeenCalled();

    KLOR.Msg.prompt({ text: "Reason" }).done(heard);
    // Enter in the input counts as OK, and the typed text comes as the second value.
    await userEvent.type(document.querySelector("dialog input")!, "Rain{Enter}");
    await vi.waitFor(() => expect(heard).toHaveBeenLastCalledWith("OK", "Rain"));
  });

  it("goes and answers also when somebody who hears of it fails", async () => {
    const fail = () => {
      throw new Error("No such record");
    };
    // Keeps the expected error out of the output and counts it. The box has to log the failure
    // once and still close and answer.
    const log = vi.spyOn(console, "error").mockImplementation(() => {});
    const asked = KLOR.Msg.confirm({ text: "Open it?", itemId: "question", handler: fail });
    const [no] = byItemId("NO");
    no!.fireAction("tap", [no]);
    expect([await asked, byItemId("question").length, open.length]).toEqual(["NO", 0, 0]);
    expect(log).toHaveBeenCalledOnce();
    log.mockRestore();
  });

  it("answers once, also when the back key comes between a tap and what it does", () => {
    const handler = vi.fn();
    // With backAnswers the back key calls the handler, too, so the tap after it would be a second
    // answer.
    KLOR.Msg.alert({ text: "Prices can't be determined", handler, backAnswers: true });
    // The button is fetched while the box is open, so that its tap can still be fired after the
    // back key.
    const [ok] = byItemId("OK");
    pressBack();
    ok!.fireAction("tap", [ok]);
    expect(handler).toHaveBeenCalledOnce();
  });

  it("takes the answer of a finger that was lifted just before the back key", async () => {
    const asked = KLOR.Msg.confirm({ text: "Discard your changes?" });
    // This runs when the finger is lifted, before the browser sends the click. The answer still
    // has to be YES, not that of the back key.
    addEventListener("pointerup", pressBack, { once: true });
    await press("Yes");
    expect([await asked, open.length]).toEqual(["YES", 0]);
  });

  it("isn't answered by who goes on typing below it", async () => {
    const { __input: input } = show("klor.field.text");
    await userEvent.type(input, "The pump");
    // Sends the key to whatever has the focus at that moment: first the field, later perhaps
    // something in the box.
    const typeOn = () =>
      document.activeElement!.dispatchEvent(
        new KeyboardEvent("keydown", { key: "s", bubbles: true, cancelable: true }),
      );
    typeOn();
    const heard = vi.fn();
    const asked = KLOR.Msg.confirm({ text: "Clean up now?" }).done(heard);
    // The steady keys keep up the impression of somebody typing until the driver's Enter arrives.
    // Without them, a slow driver could leave a pause, and Enter would rightly count as an answer.
    const typist = setInterval(typeOn, 50); // in a busy browser, the test driver types more slowly than any person
    await userEvent.keyboard(" leaks{Enter}");
    await new Promise((resolve) => setTimeout(resolve, 50)); // a box resolves a moment after the key
    clearInterval(typist);
    expect(heard).not.toHaveBeenCalled();
    // Once the typing has stopped, a click answers as usual.
    await press("No");
    expect(await asked).toBe("NO");
  });

  it("isn't answered by the key that has opened it and is still held", async () => {
    const answered = vi.fn();
    // The autofocus puts the button under the key that is still held, so each repeated Enter would
    // press it if the box didn't ignore them.
    const buttons = [{ text: "Start", autofocus: true }];
    const ask = () => void KLOR.Msg.alert({ text: "Start a sync?", buttons }).done(answered);
    const { element } = show("klor.button", { text: "Sync", handler: ask });
    element.focus();
    const key = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 13, text: "\r" };
    // The events go through the browser's debugging protocol, where autoRepeat marks a keydown as
    // the repeat of a held key.
    const send = (type: "keyDown" | "keyUp", autoRepeat = false) =>
      cdp().send("Input.dispatchKeyEvent" as never, { ...key, type, autoRepeat } as never);
    await send("keyDown");
    for (const _repeat of [1, 2, 3]) await send("keyDown", true);
    await send("keyUp");
    await new Promise((resolve) => setTimeout(resolve, 50)); // a box resolves a moment after the key
    // The focus on "Start" proves that the box did open; the empty list proves that nobody
    // answered it.
    expect([document.activeElement?.textContent, answered.mock.calls]).toEqual(["Start", []]);
    // After the release, a new press of the same key counts.
    await send("keyDown");
    await send("keyUp");
    await vi.waitFor(() => expect(answered).toHaveBeenCalledOnce());
  });

  it("can be made with its buttons, and shown again and again", async () => {
    const handler = vi.fn();
    const box = show("klor.messagebox", { title: "API Key", buttons: [{ text: "Copy", handler }] });
    for (const times of [1, 2]) {
      box.show();
      await press("Copy");
      // A press only hides this box, so the same object can be shown again and its handler counts
      // on from 1 to 2.
      await vi.waitFor(() => expect([box.isHidden(), handler.mock.calls.length]).toEqual([true, times]));
      await new Promise((resolve) => setTimeout(resolve, 300)); // sooner it would be a double tap
    }
    box.destroy();
  });

  it("has its own buttons where it needs them", () => {
    const buttons = KLOR.Msg.__setupButtons(["OK", "Later", "Cancel", { text: "Never", itemId: "never" }]);
    // "OK" and "Cancel" get their text in capitals as name, "Later" gets a made-up one, and a
    // button with its own itemId keeps it.
    expect(buttons.map(({ itemId }) => itemId)).toEqual(["OK", "button1", "CANCEL", "never"]);
  });
});

describe("a notice", () => {
  it("gives way to the next one and goes by itself", async () => {
    const endLoading = KLOR.Msg.toast({ text: "Loading" });
    KLOR.Msg.toast({ text: "Sent", duration: 400 });
    endLoading(); // ends only its own notice, not the one that has replaced it
    expect(document.querySelector(".klor-info-dropdown")?.textContent).toBe("Sent");
    expect(open).toEqual([]); // the back key ignores notices, and works on the screen
    // The notice stands for 400 ms and then needs time to leave, so the wait is longer than the
    // usual second.
    await vi.waitFor(() => expect(document.querySelector(".klor-info-dropdown")).toBeNull(), 2000);
  });

  it("stays when it comes while the last one slides away", async () => {
    const slidesEnd = async () => {
      // A cancelled animation rejects its promise; allSettled goes on in that case, too.
      await Promise.allSettled(document.getAnimations().map(({ finished }) => finished));
      await new Promise((pass) => setTimeout(pass)); // lets others that wait for the same animations go first
    };
    const endLoading = KLOR.Msg.toast({ text: "Loading" });
    await slidesEnd();
    // The first notice begins to leave, and the next one comes before it is gone. When that slide
    // ends, it must not take the new notice with it.
    endLoading();
    KLOR.Msg.toast({ text: "Server Error" });
    await slidesEnd();
    expect(document.querySelector(".klor-info-dropdown")?.textContent).toBe("Server Error");
  });

  // Looked up anew at each call, since one notice can replace another.
  const notice = () => document.querySelector(".klor-info-dropdown");
  /** A tap in the middle of the notice. */
  const tapNotice = async () => {
    // While the notice still slides in, its rectangle would give the wrong place for the tap.
    await Promise.allSettled(document.getAnimations().map(({ finished }) => finished));
    const { x, y, width, height } = notice()!.getBoundingClientRect();
    // The click is aimed at a point of the whole page and forced, so the driver doesn't insist on
    // a certain element being on top there.
    await userEvent.click(document.documentElement, { position: { x: x + width / 2, y: y + height / 2 }, force: true });
    await vi.waitFor(() => expect(notice()).toBeNull());
  };

  it.for(["the page", "a dialog"])("makes way for a tap on what it covers in %s", async (place) => {
    const pressed = vi.fn();
    const { element } = show("klor.button", { text: "Search", handler: pressed });
    const dialog = place === "a dialog" ? KLOR.showDialog({ xtype: "klor.panel" }) : undefined;
    dialog?.element.append(element);
    // The button spans the upper 100 pixels of the screen, so that it lies beneath the notice.
    Object.assign(element.style, { position: "fixed", inset: "0 0 auto", height: "100px" });
    KLOR.Msg.toast({ text: "Saved" });
    await tapNotice();
    // A single tap both removes the notice and presses the button under it, exactly once.
    expect(pressed).toHaveBeenCalledOnce();
    dialog?.destroy();
  });

  it("outlives the dialog that it stands above, which no tap on it closes", async () => {
    const options = { hideOnMaskTap: true, width: 300, height: 200 };
    const dialog = KLOR.showDialog({ xtype: "klor.label", text: "Inside" }, options);
    await new Promise((pass) => setTimeout(pass, 1000)); // after this time, a tap beside it closes it
    KLOR.Msg.toast({ text: "Saved" });
    await tapNotice();
    expect(dialog.isHidden()).toBe(false);
    KLOR.Msg.toast({ text: "Sent" });
    // The notice came while the dialog was open and must survive its end. It has to be visible and
    // not merely part of the document.
    dialog.destroy();
    expect(notice()?.checkVisibility()).toBe(true);
  });
});

describe("a dialog", () => {
  it("gives the focus back when one of its buttons closes it", async () => {
    const opener = show("klor.button", { text: "Open" });
    opener.element.focus();
    // The handler may name dialog before its declaration, because it runs only after the press.
    const close = { xtype: "klor.button", text: "Close", handler: () => dialog.destroy() };
    const dialog = KLOR.showDialog({ xtype: "klor.panel", items: [close] });
    await press("Close");
    await vi.waitFor(() => expect(document.activeElement).toBe(opener.element));
  });

  it("closes by a tap beside it, but not by the one that opened it", async () => {
    const dialog = KLOR.showDialog(
      { xtype: "klor.label", text: "Inside" },
      { hideOnMaskTap: true, width: 300, height: 200 },
    );
    const mask = dialog.element.parentElement!;
    // Comes right after the opening, like the end of the tap that opened the dialog, and is
    // ignored. The same click 300 ms later closes it.
    mask.click();
    expect(dialog.isDestroyed).toBe(false);
    await new Promise((done) => setTimeout(done, 300));
    mask.click();
    expect([dialog.isDestroyed, open.length]).toEqual([true, 0]);
  });

  it("stays when a text in it is selected from or past its edge", async () => {
    const text = { xtype: "klor.field.text", value: "Pump" };
    const dialog = KLOR.showDialog(text, { hideOnMaskTap: true, width: 300, height: 200 });
    await new Promise((done) => setTimeout(done, 300)); // after this time, a tap beside it closes it
    const { x, y, height } = dialog.element.querySelector("input")!.getBoundingClientRect();
    // One drag starts in the text and ends near the left edge of the screen, the other goes the
    // opposite way.
    for (const [from, to] of [
      [x + 30, 20],
      [20, x + 30],
    ] as const) {
      // When press and release hit different elements, the browser sends the click to an ancestor
      // of both, which can look like a tap beside the dialog. The listener is added first so that
      // this click can't be missed.
      const clicked = new Promise((done) => addEventListener("click", done, { once: true }));
      const start = Date.now();
      await mouse("mousePressed", start, from, y + height / 2);
      await mouse("mouseMoved", start + 20, to, y + height / 2);
      await mouse("mouseReleased", start + 40, to, y + height / 2);
      await clicked;
    }
    expect(dialog.isDestroyed).toBe(false);
    dialog.destroy();
  });

  it("leaves the back key to its owner, who may ask first, each time", async () => {
    const maskTapHandler = vi.fn(() => void KLOR.Msg.confirm({ text: "Discard?", itemId: "question" }));
    const dialog = KLOR.showDialog({ xtype: "klor.label" }, { maskTapHandler });
    // pressBack removes the dialog's entry, so the second round works only if the dialog has
    // entered itself again. In each round the first press makes the owner ask, and the second
    // closes only the question.
    for (const times of [1, 2]) {
      pressBack();
      expect([maskTapHandler.mock.calls.length, byItemId("question").length]).toEqual([times, 1]);
      pressBack();
      await vi.waitFor(() => expect(byItemId("question")).toEqual([]));
    }
    // The handler gets the dialog as its only argument, and the dialog stays open until its owner
    // destroys it.
    expect([maskTapHandler.mock.calls[0], dialog.isDestroyed]).toEqual([[dialog], false]);
    dialog.destroy();
    expect(open).toEqual([]);
  });
});

describe("what opens", () => {
  const bar = { xtype: "klor.headerbar", leftItem: { text: "Cancel" }, centerItem: "New Task" };

  it.each<[string, string, () => Component]>([
    ["a dialog by its first heading", "New Task", () => KLOR.showDialog(bar)],
    ["a dialog by the name that it has", "Info", () => KLOR.showDialog(bar, { ariaLabel: "Info" })],
    [
      "a menu by its button",
      "Actions",
      () => {
        const button = show("klor.contextmenubutton", { badgeText: "2", menuItems: [{ text: "Delete" }] });
        button.element.click();
        return button;
      },
    ],
  ])("is named for people who can't see it: %s", async (_, name, open) => {
    // Here open is the function of the case and hides the list of the same name.
    const opened = open();
    // The name must match exactly, so the menu has to be called "Actions" without the "2" of the
    // badge.
    await expect.element(page.getByRole("dialog", { name, exact: true })).toBeInTheDocument();
    opened.destroy();
  });
});

describe("the back key", () => {
  const options = [{ label: "Red", value: "r" }];

  it.each(["klor.field.date", "klor.field.picklist", "klor.field.multipicklist"])(
    "closes what %s has opened, and not the dialog with everything that was typed",
    async (xtype) => {
      const field = { xtype, itemId: "choice", options };
      const dialog = KLOR.showDialog({ xtype: "klor.fieldset", items: [{ xtype: "klor.container", items: [field] }] });
      await new Promise((resolve) => setTimeout(resolve, 400)); // otherwise this would be a double tap with the previous case
      await openPicker(dialog.down<TextField>("#choice")!);
      // One entry is the dialog's and one the picker's; the back key may take only the upper one.
      expect(open.length).toBe(2);
      pressBack();
      expect([dialog.isDestroyed, open.length]).toEqual([false, 1]);
    },
  );

  it("hears of a date field's picker from the field", () => {
    const field = show("klor.field.date", {});
    const heard: TransientState[] = [];
    field.on("transientState", (state: TransientState) => heard.push(state));
    field.showPicker();
    // The entry carries the field itself as its state, not the picker that the field has opened.
    expect(open.map(({ state }) => state === field)).toEqual([true]);
    pressBack();
    expect(heard.map(({ state, type }) => [state === field, type]).at(-1)).toEqual([true, "close"]);
    expect(open).toEqual([]);
  });

  it.each(["klor.field.date", "klor.field.picklist", "klor.field.multipicklist"])(
    "has nothing to close once the page of %s is built anew, also below an open list",
    (xtype) => {
      const page = show("klor.container", { items: [{ xtype: "klor.container", items: [{ xtype, options }] }] });
      page.query<PickerField>(xtype)[0]!.showPicker();
      expect(open.length).toBe(1);
      // The field lies two levels down and goes with its container. Its open list has to sign off
      // as well, or the back key would be left with an entry for something that no longer exists.
      page.removeAll();
      expect(open).toEqual([]);
    },
  );

  it.each([
    ["it", pressBack],
    ["the Escape key", () => userEvent.keyboard("{Escape}")],
  ])("closes a panel beside its button, and not the dialog below: %s", async (_, press) => {
    const dialog = KLOR.showDialog({ xtype: "klor.button", text: "Filters", itemId: "filters" });
    const panel = KLOR.create("klor.panel", { hideOnMaskTap: true, items: [{ xtype: "klor.field.checkbox" }] });
    panel.showBy(dialog.down("#filters")!);
    await press();
    // The panel is only hidden, so the case destroys it itself. The one entry left is the
    // dialog's.
    expect([panel.isHidden(), dialog.isDestroyed, open.length]).toEqual([true, false, 1]);
    panel.destroy();
  });
});

describe("the explorer's window", () => {
  it("is found by its page, keeps the back key from the screen below, and closes by its own button alone", async () => {
    const message = { open: "IB-1" };
    const window = show("klor.gearlenswindow", { itemId: "gearlensSheetAsWindow", src: "about:blank", message });
    window.show();
    expect([byItemId("gearlensSheetAsWindow")[0], window.message]).toEqual([window, message]);
    // Each press takes the window's entry away and the window has to put it back; otherwise the
    // second press would find an empty list and throw.
    pressBack();
    pressBack();
    expect([window.isHidden(), open.length]).toEqual([false, 1]);
    await userEvent.click(byId("grvComBackbtn")!.element);
    await vi.waitFor(() => expect([window.isDestroyed, open]).toEqual([true, []]));
  });
});

describe("the waiting mask", () => {
  it("covers one thing at a time, in the words of the technician's language", () => {
    KLOR.toolkit.speak({ texts: { loading: "Wird geladen..." } });
    const notifications = new NotificationManager();
    const panel = show("klor.panel", {});
    // Looks only at a mask directly in the panel or the viewport, since the panel's mask also lies
    // somewhere within the viewport.
    const masks = () => [panel, viewport()].map(({ element }) => element.querySelector(":scope > .x-mask") !== null);
    notifications.waitingMessage(panel);
    expect(masks()).toEqual([true, false]);
    // Without an argument the mask covers the viewport, and the one on the panel has to go.
    notifications.waitingMessage();
    expect(masks()).toEqual([false, true]);
    expect(viewport().element.textContent).toContain("Wird geladen...");
    notifications.endWaitingMessage();
    expect(masks()).toEqual([false, false]);
  });
});
