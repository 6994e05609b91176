import type { Event } from "#lib/api";
import type { Logger } from "#lib/services";
import { escapeMarkup, KLOR } from "#lib/utils";
import { Application as ConsoleApplication } from "#modules/com.tarvonel.client.dpxconsole/src/impl/application";
import type { LaunchableApp } from "#modules/com.tarvonel.client.dpxconsole/src/impl/console-apps";
import {
  type ApplicationError,
  type MessageOptions,
  notifications,
} from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";
import type { NavigationState } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import type { TransientState } from "#modules/com.tarvonel.client.ui.components.modern/src/transient-state";
import type { DPXConsoleRootContainer } from "../api/root-container.ts";
import type { ConcreteConsoleApp } from "../console/concrete-console-app.ts";
import type { RestoreData, View } from "../console/view.ts";

/** The console on a tablet. Whatever is shown is a state of the history: launching an app and opening a view push one. */
export class Application extends ConsoleApplication {
  readonly #logger = KLOR.getLoggingService().getLogger("dpxconsole-app");
  readonly #states = KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!;
  #currentView?: View;
  #currentApp?: ConcreteConsoleApp;
  #restoreData?: RestoreData;

  constructor() {
    super();
    const client = KLOR.getClient();
    this.#states.bind("STATE_CHANGE", this.#handleStateChange, this);
    this.#states.bind("STATE_MODIFIED", this.#handleStateModified, this);
    this.#states.bind("STATE_DESTROYED", this.#handleStateDestroyed, this);
    const popups = client.getServiceInstance("com.tarvonel.client.transientstatemanager")!;
    popups.bind("HANDLE_TRANSIENT_STATE", ({ data }: Event<TransientState>) => data?.handler?.call(data.scope));
    // buttons made before the first sync carry the default texts
    client.bind("DISPLAY_TAGS_LOADED", () => this.getRoot() && this.__discoverConsoleApps());
  }

  getLogger(): Logger {
    return this.#logger;
  }

  override getRoot<Root = DPXConsoleRootContainer>(): Root | undefined {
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
    const app = this.#appOf(state);
    if (!app) return;
    const isNew = state.viewInstanceId === undefined;
    const view = isNew ? app.createView(state.view) : app.getView(state.viewInstanceId);
    const root = this.getRoot()!;
    if (view && isNew) {
      root.add(view);
      const ids = { viewInstanceId: view.getId(), consoleInstanceId: app.getId() };
      this.#states.modifyState({ ...ids, stateParameters: { noEvent: true } });
    }
    const restored = this.#restoreData;
    this.#restoreData = undefined;
    [this.#currentApp, this.#currentView] = [app, view];
    // the view has to be there before it gets its options: it may change its title then
    root.handleStateChange(state, app, view, isNew, restored);
    if (view && isNew && !app.setViewOptions(view.getId()!, state.options ?? {})) this.#leave(state);
  }

  /** A view that could not be built: back to the one before, or to the start. */
  #leave(state: NavigationState): void {
    if (this.#states.getState() !== state) return;
    if (this.#states.getPriorState()) this.#states.back();
    else this.#logger.error("There is no view to go back to");
  }

  #appOf(state: NavigationState): ConcreteConsoleApp | undefined {
    if (state.consoleInstanceId === undefined) {
      // an app with a launch button stays, so there is one of it, however often it is launched
      const running = this.findConsoleAppByAppId(state.app!);
      if (running?.isSingleton() && running.getAppConfig().discover) return running as ConcreteConsoleApp;
      state.options ??= {};
      return (this.createConsoleApp(state.app!, state.options) || undefined) as ConcreteConsoleApp | undefined;
    }
    const app = this.findConsoleAppByWindowId(state.consoleInstanceId) as ConcreteConsoleApp | undefined;
    if (app) return app;
    const id = state.consoleInstanceId;
    this.#logger.error(`consoleAppInstance ${id} not found; unable handle state change`);
    // a sync has closed the app: its state leads nowhere
    this.__openFirstConsoleApp();
    return undefined;
  }

  #handleStateModified({ data: state }: Event<NavigationState>): void {
    const app = this.findConsoleAppByWindowId(state!.consoleInstanceId!) as ConcreteConsoleApp | undefined;
    this.getRoot()?.handleStateModified(state!, app, app?.getView(state!.viewInstanceId));
  }

  /** Apps with a launch button stay; the others go with the last state that leads to them. */
  #handleStateDestroyed({ data: state }: Event<NavigationState>): void {
    const app = this.findConsoleAppByWindowId(state!.consoleInstanceId!) as ConcreteConsoleApp | undefined;
    if (!app) return;
    const isStillNeeded = app.getAppConfig().discover || this.#states.findByField("consoleInstanceId", app.getId());
    if (isStillNeeded) app.viewRemoved(state!.viewInstanceId);
    else this.destroyConsoleApp(app);
  }

  enableProgressBar(): void {
    this.getRoot()?.enableProgressBar();
  }

  disableProgressBar(): void {
    this.getRoot()?.disableProgressBar();
  }

  /** A state without a title keeps the one that is shown. */
  pushState(state: NavigationState): void {
    state.options ??= {};
    const current = this.#states.getState();
    if (!("windowTitle" in state) && current) {
      const { windowTitle, subTitle, backText } = current;
      Object.assign(state, { windowTitle, subTitle, backText, ...state });
    }
    this.#states.pushState(state);
  }

  /** Keeps what a closing view has left, for the view that comes next. */
  leaveFor(restored: RestoreData): void {
    this.#restoreData = restored;
  }

  protected override __registerLaunchableApp(app: LaunchableApp): void {
    this.getRoot()?.addConsoleNavLaunchButton(app);
  }

  override launchConsoleApp(app: string, options: Record<string, unknown> = {}): undefined {
    this.pushState({ app, options });
  }

  override __openFirstConsoleApp(keepStates = false): void {
    const app = this.__getFirstConsoleApp();
    if (!app) return;
    if (!keepStates && this.#states.getState()) this.#states.reset();
    this.pushState({ app });
  }

  override showConsoleApp(): void {}

  /** Data of console apps that run several times are about to be replaced; where one of them was shown, the start app comes. */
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
    KLOR.Msg.alert({ title: "Error", text: escapeMarkup(first?.message ?? "") });
  }

  override showMessage(options: MessageOptions): void {
    notifications("showMessage")?.showMessage(options);
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.ui.largemodern.impl").Class("Application", Application);
