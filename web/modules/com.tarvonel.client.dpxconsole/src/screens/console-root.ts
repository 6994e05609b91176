import type { Event } from "#lib/api";
import type { Services } from "#lib/core";
import { KLOR } from "#lib/utils";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { TransientState } from "#toolkit/core/floating";
import { translate } from "#toolkit/core/texts";
import type { KLORContextMenuButton } from "#toolkit/shared/controls";
import { type CardPanelOptions, KLORCardPanel } from "#toolkit/shared/navigation";
import { endReadNotice } from "#toolkit/shared/popups/notices";
import { type Accessors, type Component, type Defaults, type Item, noteLaptop, viewport } from "#toolkit/toolkit";
import type { AbstractConsoleApp } from "../api.ts";
import type { Synchronizer } from "../impl/application.ts";
import type { NavigationState } from "../utils.ts";
import type { ConcreteConsoleApp } from "./concrete-console-app.ts";
import type { ShellApplication } from "./shell-application.ts";
import { type ConnectionProblem, SyncDialogs, type SyncFailure } from "./sync-dialogs.ts";
import type { SyncFeedback } from "./sync-feedback.ts";
import { syncManager } from "./sync-manager.ts";
import type { RestoreData, View } from "./view.ts";

interface BackKey {
  /** If false, the next press of the back key is ignored. */
  enableHardwareBack: boolean;
}

/** The data of a console app for the button that opens it. */
export interface OfferedApp {
  consoleAppId: string;
  showConflictBadge: boolean;
  cls: string;
}

export interface RootOptions extends CardPanelOptions, Partial<BackKey> {
  console: ShellApplication;
  renderTo?: string;
}

/**
 * The one screen of a console: a bar that says what is shown, and the open views as cards. It draws what the current state
 * says, and decides what the device's back key does.
 */
export interface ConsoleRoot extends Accessors<BackKey> {}

export abstract class ConsoleRoot extends KLORCardPanel<RootOptions> {
  static override readonly options: Defaults<ConsoleRoot> = {
    ...KLORCardPanel.options,
    itemId: "consoleMain",
    enableHardwareBack: true,
  };
  /** The widgets around the views. */
  protected static readonly regions: Item[] = [];

  readonly console!: ShellApplication;
  protected readonly __states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
  readonly #popups = KLOR.getClient().getServiceInstance("com.tarvonel.client.transientstatemanager")!;
  /** The view over which each popup was opened. */
  readonly #covered = new WeakMap<object, View | undefined>();
  /** Whether the back key offers to leave the application. */
  protected __isAtExit = true;
  #feedback!: SyncFeedback;
  readonly #dialogs = new SyncDialogs(this);

  protected override __prepare(settings: RootOptions): RootOptions {
    const { renderTo: _, ...others } = settings;
    return super.__prepare({ ...others, items: (this.constructor as typeof ConsoleRoot).regions });
  }

  override initialize(): void {
    super.initialize();
    viewport().add(this as unknown as Component);
    if (KLOR.getClient().isLaptop()) noteLaptop();
    document.hardwareBackHandler = () => this.hardwareBack();
    document.addEventListener("backbutton", document.hardwareBackHandler, { signal: this.__lifetime });
    viewport().on("transientState", this.handleTransientState, this);
    this.#feedback = this.__createFeedback();
    this.#feedback.bind();
    this.#dialogs.bind();
  }

  /** Creates the widgets that show how syncs are going. */
  protected abstract __createFeedback(): SyncFeedback;

  handleStateChange(
    state: NavigationState,
    app: ConcreteConsoleApp,
    view?: View,
    isNew = false,
    restored?: RestoreData,
  ): void {
    endReadNotice();
    this.#leaveFrame();
    this.down<KLORContextMenuButton>("#menuButton")?.closeMenu(); // a sync may have brought the screen under a finger
    this.#attempt(() => view?.activate());
    // the cards change after this call, and the view must know that it is shown before it gets the data of the view that closed
    // above it
    setTimeout(() => {
      if (!view || view.isDestroyed) return;
      if (!isNew) this.#attempt(() => view.restore(restored));
      view.__takeKeyboard();
    });
    this.handleStateModified(state, app, view);
  }

  #attempt(change: () => void): void {
    try {
      change();
    } catch (error) {
      KLOR.getLoggingService().getLogger("DPXCONSOLE-ROOT").error(`Error activating view: ${error}`);
    }
  }

  /** Updates the title bar and the menus for a state. */
  abstract handleStateModified(state: NavigationState, app?: ConcreteConsoleApp, view?: View): void;

  /** Adds a button that opens a console app, or gives it another text. */
  addConsoleNavLaunchButton(
    _owner: unknown,
    consoleAppId: string,
    iconClass: string,
    buttonText: string,
    showConflictBadge = false,
    cls = "",
  ): void {
    this.__offerApp({ consoleAppId, showConflictBadge, cls }, iconClass, buttonText);
  }

  protected abstract __offerApp(app: OfferedApp, iconClass: string, buttonText: string): void;

  /** Overridden by consoles that show who is signed in. */
  setUserInfo(_user: UserInfo): void {}

  /** Overridden by consoles that keep widgets of an app besides its views. */
  manageConsoleAppContainerClose(_app: AbstractConsoleApp): void {}

  /** The bar above the view. Some screens have only buttons there, but its name is always their title. */
  get __titleElement(): HTMLElement {
    return this.down("#titleBarWrapper")!.element;
  }

  /** Says which screen is open, to screen readers and in the title of the window. The title is markup. */
  protected __nameScreen(title: string): void {
    const { content } = Object.assign(document.createElement("template"), { innerHTML: title });
    const name = content.textContent.trim();
    Object.assign(this.__titleElement, { role: "group", ariaLabel: name });
    KLOR.setWindowTitle(name);
  }

  /** Without `onTap`, the previous title's tap handler is removed, unless `isTapKept` is set. */
  abstract setTitle(title: string, onTap?: () => void, isTapKept?: boolean): void;

  /** Whether the state can be left by the back button. */
  protected abstract get __isBackShowing(): boolean;

  getSyncManager(): Services["com.tarvonel.client.syncmanager"] {
    return syncManager();
  }

  getSyncImpl(): Synchronizer | undefined {
    return this.console.__getSyncImpl();
  }

  async updateLocaleInfo(): Promise<void> {
    return this.console.updateLocaleInfo();
  }

  back(): void {
    if (this.__isBackShowing) this.__states.back();
  }

  /** The state that the back button leads to. */
  _getPriorState(): NavigationState | null {
    return this.__states.getPriorState() ?? null;
  }

  /** The text that leads back to the prior state, for screens that draw the left side of the title bar themselves. */
  _getPriorStateBackText(): NavigationState["backText"] {
    return this._getPriorState()?.backText;
  }

  enableProgressBar(): void {
    this.#feedback.isFollowing = true;
  }

  disableProgressBar(): void {
    this.#feedback.isFollowing = false;
  }

  showConflicts(): void {
    void this.#feedback.showConflicts();
  }

  async showProfileErrorDialog(): Promise<void> {
    return this.#dialogs.showProfileError();
  }

  async showConnectionErrorDialog({ data }: Event<ConnectionProblem>): Promise<void> {
    return this.#dialogs.showConnectionError(data ?? {});
  }

  async showConnectionWarningDialog({ data }: Event<ConnectionProblem>): Promise<void> {
    return this.#dialogs.showWarning(data ?? {});
  }

  async showOnFailedErrorDialog({ data }: Event<SyncFailure>): Promise<void> {
    return this.#dialogs.showFailure(data ?? {});
  }

  hideLoading(): void {
    this.console.hideSpinner(this);
  }

  /** Begins a new history with an app. */
  launchConsoleApp(app: string): void {
    const state: NavigationState = { app, options: {} };
    if (this.console.isRepeated(state)) return;
    const begin = () => {
      this.__states.reset();
      this.__states.pushState(state);
    };
    const asked = this.#askForInput();
    if (asked) void asked.then((isAgreed) => isAgreed && begin());
    else begin();
  }

  /**
   * Asks each page in the history whether it can be left: it may hold unsaved input from before another screen opened over it.
   */
  #askForInput(from = this.__states.getIndex()): PromiseLike<boolean> | undefined {
    for (let index = from; index >= 0; index--) {
      const { consoleInstanceId, viewInstanceId } = this.__states.getState(index) ?? {};
      const app = this.console.findConsoleAppByWindowId(consoleInstanceId!) as ConcreteConsoleApp | undefined;
      const asked = app?.getView(viewInstanceId)?.__askToGiveUp();
      if (asked) return asked.then((isAgreed) => isAgreed && (this.#askForInput(index - 1) ?? true));
    }
    return undefined;
  }

  /** Takes the focus from the bars around the view, so that a new view gets it. */
  #leaveFrame(): void {
    const { activeElement } = document;
    const isInFrame = this.element.contains(activeElement) && !activeElement!.closest(".dpx-card");
    if (isInFrame) (activeElement as HTMLElement).blur();
  }

  handleTransientState(entry?: TransientState): void {
    const view = this.console.getCurrentView();
    if (entry?.type === "open") {
      this.#popups.pushState(entry);
      this.#covered.set(entry.state, view);
    }
    if (entry?.type !== "close") return;
    this.#popups.pullState(entry);
    if (KLOR.getClient().isLaptop()) return;
    // the menu that has led to this screen has slid away only now, and has returned the focus to its button
    if (this.#covered.get(entry.state) !== view) this.#leaveFrame();
    view?.__takeKeyboard();
  }

  /** Handles the device's back key: closes the newest popup, or lets the view use the key, or goes back, or offers to leave. */
  hardwareBack(): void {
    if (!this.getEnableHardwareBack()) {
      this.setEnableHardwareBack(true);
      return;
    }
    viewport().settle();
    if (this.#popups.nextState() || isCovered() || this.console.getCurrentView()?.handleHardwareBack()) return;
    if (this.__states.getIndex() > 0 && !this.__isAtExit) this.back();
    else if (this.__isAtExit) void this.showExitDialog();
  }

  async showExitDialog(): Promise<void> {
    const ui = "klor-button-square";
    const answer = await KLOR.Msg.alert({
      title: translate("IPAD006_TAG157", "Exit Application"),
      text: translate("IPAD006_TAG222", "Would you like to exit the application?"),
      buttons: [
        { text: translate("IPAD006_TAG224", "Yes"), itemId: "CONTINUE", ui },
        { text: translate("IPAD006_TAG166", "No"), itemId: "CANCEL", ui, cls: "x-main-button", autofocus: true },
      ],
    });
    if (answer === "CONTINUE") void Facade.createExitRequest().execute();
  }

  override destroy(): void {
    viewport().un("transientState", this.handleTransientState, this);
    super.destroy();
  }
}

/** Whether a box is open that only its own button closes, such as the progress of a sync. The back key then does nothing. */
function isCovered(): boolean {
  return document.querySelector("dialog:modal") !== null;
}
