/*
 * Runs the phone's root container in a browser against a stubbed application and the real state
 * history. One container and one history serve all the tests, so each builds its own states with
 * show, which resets the history first. The tests then press, tap or launch and read the result
 * from the title's element, the history's index or the spies.
 */
import "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { beforeAll, expect, it, vi } from "vitest";
import "#lib/framework";
import { EventDispatcher } from "#lib/api";
import { Module } from "#lib/core";
import { KLOR } from "#lib/utils";
import type { ShellApplication } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { NavigationState } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { prepareWidgets } from "#modules/com.tarvonel.client.ui.components.touch/src/testing/page";
import type { Button } from "#toolkit/toolkit";
import core from "../../com.tarvonel.client.dpxconsole/manifest/module.json";
import widgets from "../../com.tarvonel.client.ui.components.touch/manifest/module.json";
import shell from "../manifest/module.json";
import { DPXConsoleRootContainer } from "./api/root-container.ts";
import "./module.ts";

let root: DPXConsoleRootContainer;
/**
 * Answers for a view by its id: a promise of the decision, or undefined when the view has nothing
 * to ask.
 */
const askToGiveUp = vi.fn<(view?: string) => Promise<boolean> | undefined>();
const states = () => KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;

beforeAll(() => {
  prepareWidgets();
  const client = KLOR.getClient();
  for (const manifest of [core, widgets, shell]) {
    const module = new Module(client, manifest);
    for (const service of module.services) if (!service.id.endsWith("translation")) client.registerService(service);
  }
  client.addApplicationParameter("klor-dpx-software-back", true);
  // Every window id leads to the same stub app, whose views pass their own id to askToGiveUp, so a
  // call shows which page was asked.
  const console = Object.assign(new EventDispatcher(), {
    getCurrentView: () => undefined,
    isRepeated: () => false,
    findConsoleAppByWindowId: () => ({ getView: (id: string) => ({ __askToGiveUp: () => askToGiveUp(id) }) }),
  });
  root = DPXConsoleRootContainer.create({ console: console as unknown as ShellApplication });
});

function show(...history: NavigationState[]): void {
  states().reset();
  for (const state of history) states().pushState(state);
  root.handleStateModified(states().getState()!);
}

const title = () => root.down<Button>("#titleLabel")!;

it("shows a title as text, unless its screen has made markup of it", () => {
  const cases: [NavigationState, string][] = [
    [{ windowTitle: "Find <b>Contact</b>", overrideHtmlEncode: true }, "Find Contact"],
    [{ windowTitle: "<b>Pump</b> & hose" }, "<b>Pump</b> & hose"],
    [{ windowTitle: "" }, "---"],
  ];
  for (const [state, text] of cases) {
    show(state);
    expect(title().element.textContent).toBe(text);
  }
});

it("keeps what a tap on the title does only as long as its screen wants it", () => {
  const choose = vi.fn();
  show({ windowTitle: "Today", windowTitleTap: choose });
  // The third argument keeps the handler, so the click below still reaches choose; the next show
  // has no tap and removes it, leaving the count at one.
  root.setTitle("Tomorrow", undefined, true);
  title().element.click();
  expect(choose).toHaveBeenCalledOnce();
  show({ windowTitle: "WO-00001" });
  title().element.click();
  expect(choose).toHaveBeenCalledOnce();
});

it("goes back by the device's key where the state below allows it, and offers to leave where nothing else is left", () => {
  const exit = vi.spyOn(root, "showExitDialog").mockResolvedValue();
  // Without a prior state or with the menu disabled, the key opens the exit dialog and the index
  // stays. A backText of false below does neither, so index 1 and no exit are expected.
  const cases: [string, NavigationState[], expected: { index: number; exits: number }][] = [
    ["the first screen", [{}], { index: 0, exits: 1 }],
    ["a second one", [{}, {}], { index: 0, exits: 0 }],
    ["one that must not go back", [{ backText: false }, {}], { index: 1, exits: 0 }],
    ["one without a menu", [{}, {}, { disableNavMenu: true }], { index: 2, exits: 1 }],
  ];
  for (const [where, history, { index, exits }] of cases) {
    exit.mockClear();
    show(...history);
    root.hardwareBack();
    expect([states().getIndex(), exit.mock.calls.length], where).toEqual([index, exits]);
  }
});

it("goes back by one press, though the menu that was open a moment ago still slides out", async () => {
  show({}, {});
  const menu = KLOR.create("klor.menu", { items: [{ text: "Calendar" }] });
  menu.showMenu();
  root.hardwareBack();
  expect(states().getIndex()).toBe(1);

  menu.showMenu();
  await Promise.all(menu.element.getAnimations().map(({ finished }) => finished));
  // Not awaited: the next press has to arrive while the menu is still sliding out, and must take
  // the history from 1 to 0.
  menu.hideMenu();
  root.hardwareBack();
  expect([states().getIndex(), menu.isHidden()]).toEqual([0, true]);
});

it("leaves for another app only when the work on every page below may be given up", async () => {
  // Pages are asked from the top down. In the first history place and order agree and home and
  // calendar have nothing to ask, so the launch goes ahead; in the second customer refuses and
  // dpxdelivery stays.
  const agreed: Record<string, boolean> = { order: true, place: true, customer: false };
  askToGiveUp.mockImplementation((view) => (view && view in agreed ? Promise.resolve(agreed[view]!) : undefined));
  const views = (...ids: string[]) => ids.map((viewInstanceId) => ({ app: "dpxdelivery", viewInstanceId }));
  for (const [history, app] of [
    [["calendar", "order", "home", "place"], "toolspages-phone"],
    [["customer", "place"], "dpxdelivery"],
  ] as const) {
    show(...views(...history));
    askToGiveUp.mockClear();
    root.launchConsoleApp("toolspages-phone");
    await vi.waitFor(() => expect(askToGiveUp).toHaveBeenLastCalledWith(history[0]));
    // Gives the launch a turn to react to the last answer, so that a wrong departure would show.
    await Promise.resolve();
    expect(states().getState()?.app).toBe(app);
  }
});
