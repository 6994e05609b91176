import { type BeforeRunOptions, type Event, News } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { View } from "#modules/com.tarvonel.client.mvc/src/impl";
import type { AppInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxconsoleoperations";
import { Facade, hasConnection, NO_DELAY } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { AbstractConsoleApp, AbstractSync, ConsoleAppConfig, LaunchOptions } from "../api.ts";
import { connectWithView } from "../utils/connect-requests.ts";
import { ConsoleApps, type LaunchableApp } from "./console-apps.ts";
import { openLinksOutside, readDeviceInformation } from "./device.ts";
import { MessagingApplication } from "./messaging-application.ts";

/** A synchronizer, with the optional methods that the console calls if they exist. */
export interface Synchronizer extends AbstractSync {
  getSyncUserInfo?(): PromiseLike<UserInfo | undefined>;
  /** Adds the device's formats of dates and numbers. */
  refreshUserInfo?(user: UserInfo): PromiseLike<void>;
  /** With `scheduleInfo` it runs in the background, and asks nothing if the connection is lost. */
  performSync?(type: string, scheduleInfo?: { syncType: string }): unknown;
  stopSync?(): void;
}

/** The one screen of the console. Each shell brings its own. */
export interface RootContainer {
  setUserInfo?(user: UserInfo): void;
  manageConsoleAppContainerClose?(app: AbstractConsoleApp): void;
}

interface LastSync {
  time?: string;
  user?: UserInfo;
}

/** Milliseconds for which the screen of the first sync shows its result, before the first app opens. */
const AFTER_FIRST_SYNC = 200;

/**
 * The console: it starts the session, has the synchronizer load the data that the technician needs, and then opens the first
 * app. It shares its listeners with the synchronizer and the sync manager. Shells derive from it and draw it.
 */
export class Application extends MessagingApplication {
  protected readonly __logger = KLOR.getLoggingService().getLogger("CONSOLE-IMPL");
  protected readonly apps = new ConsoleApps();
  __userInfo?: UserInfo;
  #view?: View;
  #root?: RootContainer;
  #synchronizer?: Synchronizer;

  /**
   * Logs each event as a warning, since tablets and phones keep only warnings and errors. Events of syncs are fired elsewhere.
   */
  override triggerEvent(event: Event): void {
    KLOR.getLoggingService().getLogger("DPXConsoleApplication").warning(`DPXConsole event triggered: ${event.type}`);
    super.triggerEvent(event);
  }

  /** Connects the console's requests with their commands and operations. */
  override beforeRun({ handler, context }: BeforeRunOptions): void {
    void connectWithView(this, "DPXCONSOLE.VIEW").then((view) => {
      this.#view = view;
      handler.call(context);
    });
  }

  override async run(): Promise<void> {
    this.__logger.info(`Caching is => ${KLOR.isCachingEnabled()}`);
    await Promise.all([this.#loadTags(), this.getAppInfo(), readDeviceInformation()]);
    openLinksOutside();
    this.#runSync();
  }

  /** Loads the texts of the technician's language. Without them, screens use their default texts. */
  async #loadTags(): Promise<void> {
    const definitions = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.dpxconsole.translation-tags") ?? [];
    const moduleIds = definitions.map(({ config }) => config);
    await withFallback(request(this, "DPXCONSOLE.RETRIEVE_DISPLAY_TAGS", { moduleIds }), () => undefined);
    KLOR.getClient().triggerEvent(new News("DISPLAY_TAGS_LOADED", this));
  }

  /**
   * Reloads the texts, since the office may have changed them. Before the first ones are loaded it does nothing: `#open` loads
   * those.
   */
  async #renewTags(): Promise<void> {
    const texts = KLOR.getClient().getServiceInstance("com.tarvonel.client.translation");
    if (!texts || texts.isEmpty()) return;
    texts.expire();
    await this.#loadTags();
  }

  getAppInfo(): Outcome<AppInfo | undefined> {
    const answer = withFallback(request(this, "DPXCONSOLE.GET_APP_INFO", {}), () => undefined);
    return answer.done((information) => this.#setVersion(information?.version));
  }

  #setVersion(version = ""): void {
    KLOR.getClient().addApplicationParameter("app-version", version);
    Object.assign(KLOR.getClient(), { ClientVersion: version });
  }

  #runSync(): void {
    const synchronizer = this.__getSyncImpl();
    this.#root = this.#view?.createComponent<RootContainer>("ROOTCONTAINER", {
      renderTo: KLOR.getDisplayRootId(),
      console: this,
    });
    this.showSpinner(this.#root);
    this.__discoverConsoleApps();
    if (!synchronizer) return;
    this.bind(
      "SYNC_FINISHED_INITIALIZING",
      async ({ data }: Event<{ lastSync?: LastSync; runningInitial?: boolean }>) => {
        await this.updateLocaleInfo(data?.lastSync?.user);
        this.hideSpinner(this.#root);
        setTimeout(() => void this.#open(data?.lastSync), data?.runningInitial ? AFTER_FIRST_SYNC : 0);
      },
    );
    this.bind("SYNC_COMPLETED_IMPL", async ({ data }: Event<{ syncType?: string }>) => {
      if (data?.syncType === "CONFIG" || data?.syncType === "INITIAL") void this.#renewTags();
      this.updateLocaleInfo(await synchronizer.getSyncUserInfo?.());
    });
    synchronizer.run();
  }

  /** Takes over the device's formats of dates and numbers, at each start and after each sync. */
  async updateLocaleInfo(user: UserInfo | undefined = this.__userInfo): Promise<void> {
    if (user) await this.#synchronizer?.refreshUserInfo?.(user);
    this.setUserInfo(user);
  }

  async #open(lastSync?: LastSync): Promise<void> {
    // the table of texts comes with the first sync
    if (KLOR.getClient().getServiceInstance("com.tarvonel.client.translation")?.getDictionary("IPAD").isEmpty()) {
      await this.#loadTags();
    }
    this.#root?.setUserInfo?.(this.getUserInfo());
    this.__openFirstConsoleApp();
    if (lastSync?.user?.["reSync"]) void this.#syncAfterSignIn();
    KLOR.getClient().triggerEvent(new News("CONSOLE_APP_LAUNCHED", this));
    if (KLOR.getClient().getApplicationParameter("InstallBase")) this.#wakeExplorer();
  }

  /** Starts a sync that nobody has asked for. Without a connection, it is left to the schedule. */
  async #syncAfterSignIn(): Promise<void> {
    if (await hasConnection(NO_DELAY)) this.runManualSyncBackground();
  }

  #wakeExplorer(): void {
    const externalRequest = JSON.stringify({ action: "OPEN", operation: "OPEN" });
    void Facade.createSendExternalRequest().execute({ appName: "Asterwell", externalRequest });
  }

  __getSyncImpl(): Synchronizer | undefined {
    const [definition] = KLOR.getClient().getDefinitionsFor("com.tarvonel.client.dpxconsole.synchronizer") ?? [];
    if (!definition) this.__logger.error("Unable to load console synchronizer");
    else if (!this.#synchronizer) {
      this.#synchronizer = KLOR.create<Synchronizer>(definition.config.impl["class-name"], this);
      const manager = KLOR.getClient().getServiceInstance("com.tarvonel.client.syncmanager");
      this.shareHandlers(this.#synchronizer);
      if (manager) this.shareHandlers(manager);
    }
    return this.#synchronizer;
  }

  getRoot<Root extends RootContainer = RootContainer>(): Root | undefined {
    return this.#root as Root | undefined;
  }

  getSyncImpl(): Synchronizer | undefined {
    return this.#synchronizer;
  }

  runManualSyncBackground(): void {
    this.__getSyncImpl()?.performSync?.("ONECALLSYNC", { syncType: "ONECALLSYNC" });
  }

  /** A copy, which the caller may change. */
  getUserInfo(): UserInfo {
    return structuredClone(this.__userInfo ?? {});
  }

  /** Takes over the technician's formats of dates and times. Fires an event if the session or the language is new. */
  setUserInfo(user?: UserInfo): void {
    if (!user) return;
    const known = this.__userInfo;
    const isNew = !known || ["UserSessionId", "Language"].some((name) => known[name] !== user[name]);
    this.__userInfo = user;
    user["TimezoneOffset"] ??= DatetimeUtil.getLocalUTCOffsetString();
    if (user["DateFormat"]) DatetimeUtil.setDateFormat(String(user["DateFormat"]));
    if (user["TimeFormat"]) DatetimeUtil.setTimeFormat(String(user["TimeFormat"]));
    DatetimeUtil.setTimezoneOffset(user["TimezoneOffset"] as string);
    if (user["Timezone"]) DatetimeUtil.setTimezone(String(user["Timezone"]));
    if (isNew) KLOR.getClient().triggerEvent(new News("GLOBAL.HANDLE_USER_INFO", this, user));
  }

  __discoverConsoleApps(): void {
    const launchable = this.apps.discover(this);
    if (!launchable) return void this.__logger.error("No console apps defined.");
    for (const app of launchable) this.__registerLaunchableApp(app);
    KLOR.getClient().triggerEvent(new News("CONSOLE_APPS_REGISTERED", this));
  }

  protected __registerLaunchableApp(_app: LaunchableApp): void {}

  getAppConfig(appId: string): ConsoleAppConfig | undefined {
    return this.apps.configOf(appId);
  }

  forEachConsoleApp(callback: (app: AbstractConsoleApp) => void): void {
    for (const app of this.apps.running) callback(app);
  }

  getCurrentConsoleApp(): AbstractConsoleApp | undefined {
    throw new Error("Application subclass must implement getCurrentConsoleApp");
  }

  findConsoleAppByAppId(appId: string): AbstractConsoleApp | undefined {
    return this.apps.findByAppId(appId);
  }

  findConsoleAppByWindowId(windowId: number): AbstractConsoleApp | undefined {
    return this.apps.findByWindowId(windowId);
  }

  showConsoleApp(_windowId: number): void {
    throw new Error("Subclass must implement showConsoleApp");
  }

  /** Returns false for a second launch that comes too soon. */
  launchConsoleApp(appId: string, given?: LaunchOptions | null): false | undefined {
    const options = given ?? {};
    if (this.consoleAppLaunching(appId)) return false;
    const config = this.apps.configOf(appId);
    const running = config && !config.multiple ? this.apps.findByAppId(appId) : undefined;
    const app = running ?? this.createConsoleApp(appId, options);
    if (app) {
      options.context = this;
      app.show();
      if (!running) app.__start(options);
    }
    this.consoleAppLaunched(appId);
    return undefined;
  }

  /** Whether the app was launched a moment ago. */
  consoleAppLaunching(appId: string): boolean {
    return this.apps.isLaunching(appId);
  }

  consoleAppLaunched(appId: string): void {
    this.apps.launched(appId);
  }

  createConsoleApp(appId: string, given?: LaunchOptions | null): AbstractConsoleApp | false | undefined {
    const options = given ?? {};
    const appConfig = this.apps.configOf(appId);
    if (!appConfig) {
      this.__logger.error(`Console App Not Defined: ${appId}`);
      return undefined;
    }
    options.isClosable = appConfig.multiple === true;
    try {
      const parameters = { parent: this, rootContainer: this.#root, appConfig, options };
      const app = KLOR.create<AbstractConsoleApp>(appConfig.app["class-name"], parameters);
      this.apps.add(app);
      return app;
    } catch (error) {
      this.__logger.error(error);
      return false;
    }
  }

  /** Closes the apps that may run several times: they show data that a sync is about to replace. */
  closeClosableApps(): void {
    for (const app of this.apps.running) if (!app.isSingleton()) this.destroyConsoleApp(app);
  }

  applyAppInfo(_app: AbstractConsoleApp, _options: object): void {}

  closeConsoleApp(app?: AbstractConsoleApp): void {
    app?.onCanClose((canClose) => canClose === true && this.destroyConsoleApp(app));
  }

  destroyConsoleApp(app?: AbstractConsoleApp): void {
    if (!app) return;
    app.onClose();
    this.apps.remove(app);
    this.#root?.manageConsoleAppContainerClose?.(app);
    app.destroy();
  }

  goToHome(): void {
    this.__openFirstConsoleApp(true);
  }

  __getFirstConsoleApp(): string | false {
    const appId = KLOR.getClient().getApplicationParameter("dpxconsole-runtime-start");
    if (appId) return String(appId);
    this.__logger.error("dpxconsole-runtime-start is not set in application config.");
    return false;
  }

  __openFirstConsoleApp(_keepStates = false): void {
    const appId = this.__getFirstConsoleApp();
    if (appId) this.launchConsoleApp(appId, {});
  }
}

KLOR.Package("com.tarvonel.client.dpxconsole.impl").Class("Application", Application);
