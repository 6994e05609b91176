import type { Event } from "#lib/api";
import type { Logger } from "#lib/services";
import { escapeMarkup, KLOR } from "#lib/utils";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { currentIdOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/open-records";
import type { TransientState } from "#toolkit/core/floating";
import { translate, translateWords } from "#toolkit/core/texts";
import { adoptNumberFormat, Model } from "#toolkit/toolkit";
import { Application } from "../impl/application.ts";
import type { LaunchableApp } from "../impl/console-apps.ts";
import { type ApplicationError, type MessageOptions, notifications } from "../impl/messages.ts";
import type { NavigationState } from "../utils.ts";
import type { ConcreteConsoleApp } from "./concrete-console-app.ts";
import type { ConsoleRoot } from "./console-root.ts";
import type { RestoreData, View } from "./view.ts";

Model.currentIdOf = currentIdOf;

const DOUBLE_TAP = 500;

/** The console with a screen. Everything shown is a state of the history: launching an app or opening a view pushes one. */
export abstract class ShellApplication extends Application {
  /** Whether there is no room for dialogs. A view that would open as a dialog then takes the whole screen. */
  readonly isNarrow: boolean = false;
  readonly #logger = KLOR.getLoggingService().getLogger("dpxconsole-app");
  readonly #states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
  #currentView?: View;
  #currentApp?: ConcreteConsoleApp;
  #restoreData?: RestoreData;
  /** The state that was opened last, and what it was meant to show. */
  #latest?: { state: NavigationState; target: NavigationState; time: number };

  constructor() {
    super();
    const client = KLOR.getClient();
    this.#states.bind("STATE_CHANGE", this.#handleStateChange, this);
    this.#states.bind("STATE_MODIFIED", this.#handleStateModified, this);
    this.#states.bind("STATE_DESTROYED", this.#handleStateDestroyed, this);
    const popups = client.getServiceInstance("com.tarvonel.client.transientstatemanager")!;
    popups.bind("HANDLE_TRANSIENT_STATE", ({ data }: Event<TransientState>) => data?.handler?.call(data.scope));
    // buttons created before the first sync have the default texts
    client.bind("DISPLAY_TAGS_LOADED", () => this.getRoot() && this.__discoverConsoleApps());
  }

  getLogger(): Logger {
    return this.#logger;
  }

  override getRoot<Root = ConsoleRoot>(): Root | undefined {
    return super.getRoot() as Root | undefined;
  }

  getCurrentView(): View | undefined {
    return this.#currentView;
  }

  override getCurrentConsoleApp(): ConcreteConsoleApp | undefined {
    return this.#currentApp;
  }

  #handleStateChange({ data: state }: Event<NavigationState>): void {
    if (!state) return;
    if (state.isFinished && this.#states.getPriorState()) return void this.#states.back();
    try {
      this.#show(state);
    } catch (error) {
      this.#logger.error(error);
      this.#leave(state);
    }
  }

  #show(state: NavigationState): void {
    if (state.viewInstanceId === undefined) this.#latest = { state, target: targetOf(state), time: Date.now() };
    const app = this.#appOf(state);
    // if a sync has closed the app, looking for it may have opened the start app instead
    if (this.#states.getState() !== state) return;
    if (!app) return void this.#leave(state);
    state.consoleInstanceId = app.getId();
    const known = app.getView(state.viewInstanceId);
    const view = known ?? app.createView(state.view);
    const root = this.getRoot()!;
    if (!known) {
      root.add(view);
      state.viewInstanceId = view.getId();
    }
    const restored = this.#restoreData;
    this.#restoreData = undefined;
    [this.#currentApp, this.#currentView] = [app, view];
    // the view must be on screen before it gets its options, since it may then change its title
    root.handleStateChange(state, app, view, !known, restored);
    if (!known && !app.setViewOptions(view.getId()!, state.options ?? {})) this.#leave(state);
  }

  /** Leaves a view that could not be built, for the previous one or for the start app. */
  leaveState(): void {
    const state = this.#states.getState();
    if (state) this.#leave(state);
  }

  /** Closes an app that has failed, with all its views. If the technician comes back to one of them, it is created again. */
  closeFailedApp(app: ConcreteConsoleApp): void {
    const shown = this.#states.getState();
    const isShown = shown?.consoleInstanceId === app.getId();
    const next = () => this.#states.findByField("consoleInstanceId", app.getId());
    for (let state = next(); state; state = next()) forgetViews(state);
    if (isShown) this.#leave(shown);
    this.#end(app);
  }

  #leave(state: NavigationState): void {
    if (this.#states.getState() !== state) return;
    const app = this.#findApp(state);
    forgetViews(state);
    if (this.#states.getPriorState()) this.#states.back();
    else if (state.app !== this.__getFirstConsoleApp()) this.__openFirstConsoleApp();
    else {
      this.#logger.error("There is no view to go back to");
      this.#offerApps();
    }
    this.tellNotOpened(); // comes last, since opening a screen removes earlier notices
    this.#end(app);
  }

  /** Shows the menu, which otherwise comes with the first screen, so that the technician can still open other apps. */
  #offerApps(): void {
    this.getRoot()?.handleStateModified({});
  }

  tellNotOpened(): void {
    KLOR.Msg.toast({ text: translateWords("This screen could not be opened.") });
  }

  #findApp({ consoleInstanceId }: NavigationState): ConcreteConsoleApp | undefined {
    return this.findConsoleAppByWindowId(consoleInstanceId!) as ConcreteConsoleApp | undefined;
  }

  /** The app that a state belongs to. A state without one gets a new app, even if another of the same kind is open. */
  #appOf(state: NavigationState): ConcreteConsoleApp | undefined {
    if (state.consoleInstanceId === undefined) {
      state.options ??= {};
      return (this.createConsoleApp(state.app!, state.options) || undefined) as ConcreteConsoleApp | undefined;
    }
    const app = this.#findApp(state);
    if (app) return app;
    const id = state.consoleInstanceId;
    this.#logger.error(`consoleAppInstance ${id} not found; unable handle state change`);
    // a sync has closed the app, so the state leads nowhere
    this.__openFirstConsoleApp();
    return undefined;
  }

  #handleStateModified({ data: state }: Event<NavigationState>): void {
    const app = this.#findApp(state!);
    this.getRoot()?.handleStateModified(state!, app, app?.getView(state!.viewInstanceId));
  }

  #handleStateDestroyed({ data: state }: Event<NavigationState>): void {
    const app = this.#findApp(state!);
    app?.viewRemoved(state!.viewInstanceId);
    this.#end(app);
  }

  /** Destroys an app, unless a state of the history still leads to it. */
  #end(app?: ConcreteConsoleApp): void {
    if (app && !this.#states.findByField("consoleInstanceId", app.getId())) this.destroyConsoleApp(app);
  }

  override setUserInfo(user?: UserInfo): void {
    if (user) adoptNumberFormat(user);
    super.setUserInfo(user);
  }

  enableProgressBar(): void {
    this.getRoot()?.enableProgressBar();
  }

  disableProgressBar(): void {
    this.getRoot()?.disableProgressBar();
  }

  /** Whether the state shows what has just been opened, as after the second of two quick taps. */
  isRepeated(state: NavigationState): boolean {
    const latest = this.#latest;
    if (!latest || latest.state !== this.#states.getState() || Date.now() - latest.time > DOUBLE_TAP) return false;
    return isAlike(latest.target, targetOf(state));
  }

  /** Opens a state. If it has no title, the current one stays. */
  pushState(state: NavigationState): void {
    if (this.isRepeated(state)) return;
    state.options ??= {};
    const current = this.#states.getState();
    if (!("windowTitle" in state) && current) {
      const { windowTitle, subTitle, backText } = current;
      Object.assign(state, { windowTitle, subTitle, backText, ...state });
    }
    this.#states.pushState(state);
  }

  /** Keeps the data of a closing view for the view that is shown next. */
  leaveFor(restored: RestoreData): void {
    this.#restoreData = restored;
  }

  protected override __registerLaunchableApp(app: LaunchableApp): void {
    const { context, key, iconClass, buttonText, showConflictBadge, conflictBadgeCls } = app;
    this.getRoot()?.addConsoleNavLaunchButton(context, key, iconClass, buttonText, showConflictBadge, conflictBadgeCls);
  }

  override launchConsoleApp(app: string, options: Record<string, unknown> = {}): undefined {
    this.pushState({ app, options });
  }

  override __openFirstConsoleApp(keepStates = false): void {
    const app = this.__getFirstConsoleApp();
    if (!keepStates && this.#states.getState()) this.#states.reset();
    if (app) this.pushState({ app });
    else if (!this.#states.getState()) this.#offerApps();
  }

  override showConsoleApp(): void {}

  /** Closes the apps whose data are about to be replaced. If one of them was on screen, the start app opens instead. */
  override closeClosableApps(): void {
    super.closeClosableApps();
    const { consoleInstanceId } = this.#states.getState() ?? {};
    if (consoleInstanceId !== undefined && !this.findConsoleAppByWindowId(consoleInstanceId))
      this.__openFirstConsoleApp();
  }

  override showSpinner(target?: object): void {
    super.showSpinner(target ?? this.getRoot()?.getActiveItem());
  }

  override getApplicationErrorHandler(): this {
    return this;
  }

  override notifyApplicationError(error?: ApplicationError): void {
    if (!error) return;
    const [first] = Array.isArray(error.message) ? error.message : [{ message: error.message }];
    KLOR.Msg.alert({ title: translate("IPAD022_TAG003", "Error"), text: escapeMarkup(first?.message ?? "") });
  }

  override showMessage(options: MessageOptions): void {
    notifications("showMessage")?.showMessage(options);
  }
}

function forgetViews(state: NavigationState): void {
  delete state.consoleInstanceId;
  delete state.viewInstanceId;
}

function targetOf({ app, view, consoleInstanceId, options }: NavigationState): NavigationState {
  return { app, view, consoleInstanceId, options: { ...options } };
}

/**
 * Compares plain data. Functions and records are created anew for each tap, so any two of them count as equal; the ids beside
 * them show whether the target is the same.
 */
function isAlike(one: unknown, other: unknown): boolean {
  if (!isPlain(one) || !isPlain(other)) return one === other || (isMade(one) && isMade(other));
  const names = new Set([...Object.keys(one), ...Object.keys(other)]);
  return [...names].every((name) => isAlike(one[name], other[name]));
}

function isPlain(value: unknown): value is Record<string, unknown> {
  const prototype = value instanceof Object && Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === Array.prototype;
}

function isMade(value: unknown): boolean {
  return value instanceof Object && !isPlain(value);
}
