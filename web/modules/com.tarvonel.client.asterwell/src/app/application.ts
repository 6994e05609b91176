import { AbstractApplication, Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { ask, EventBus, isWriting } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { Explorer, RequestChoice } from "#modules/com.tarvonel.client.asterwell.offline.model/src/explorer";
import { host } from "#modules/com.tarvonel.client.asterwell.offline.model/src/host";
import { Facade } from "#modules/com.tarvonel.client.asterwell.offline.model/src/nativeservice";
import { alert, serveScans, Utils } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { type Tag, translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import type { Controller, Model } from "#modules/com.tarvonel.client.mvc/src/impl";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { SentRecords } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/data/writing/external-records";
import type { GuestApplication } from "#toolkit/shared/popups";
import { noteLaptop, viewport } from "#toolkit/toolkit";
import type { LaunchMessage } from "../launch-message.ts";
import { Root as Metamodel } from "../metamodel/root.ts";
import type { RecordPage } from "../ui/record/record.ts";
import { attributeSaves } from "../ui/recordDetails/attribute-changes.ts";
import type { RecordDetails } from "../ui/recordDetails/record-details.ts";
import { Root } from "../ui/root/root.ts";
import { AutomaticSending } from "./automatic-sending.ts";
import { Blocks } from "./blocks.ts";
import { closeTopmost } from "./close-topmost.ts";
import { ConnectionQuestions } from "./connection-questions.ts";
import { followFerrodesk, hearFerrodesk, tell } from "./ferrodesk-messages.ts";
import { openFirstScreen } from "./first-screen.ts";
import { followSyncs } from "./sync-completion.ts";
import { meetTechnician } from "./technician.ts";

/** Milliseconds for which the closing window waits until the last changes are stored. */
const PATIENCE = 5000;

const TITLES: Partial<Record<string, Tag>> = {
  success: "GRLENS001_TAG126",
  error: "GRLENS001_TAG057",
};

type Answer = (answer: string) => void;

/** The explorer: a customer's places and machines, in the application's window or as a page of its own. */
export class Application extends AbstractApplication implements Explorer, GuestApplication {
  readonly #blocks = new Blocks();
  readonly #connection = new ConnectionQuestions(() => this.workEnds());
  #root?: Root;
  #technician: UserInfo = {};
  #pendingMessage?: LaunchMessage;
  #objectInfo?: { object?: string; objectId?: string };

  override run(): void {
    serveScans(this);
    const instances = KLOR.getClient().getServiceInstance("com.tarvonel.client.niservice")!;
    const eventBus = EventBus.getInstance();
    instances.createNamedInstanceAsync<Controller>("CONTROLLER", {
      additionalParams: { eventBus },
      handler: (controller) => {
        instances.createNamedInstanceAsync<Model>("MODEL", { handler: (model) => controller.setModel(model) });
      },
    });
    void this.runInternal();
  }

  async runInternal(): Promise<void> {
    this.#readLaunchMessage();
    this.blockUI();
    const texts = KLOR.getClient().getServiceInstance("com.tarvonel.client.asterwell.translation")!;
    try {
      [this.#technician] = await Promise.all([meetTechnician(), texts.refresh()]);
    } finally {
      this.unblockUI();
    }
    globalThis.$TR = texts;
    this.setup();
  }

  /** If the explorer runs in the application's window, that window holds the message. */
  #readLaunchMessage(): void {
    const [sheet] = host()?.KLOR.toolkit.byItemId("gearlensSheetAsWindow") ?? [];
    const message = KLOR.toObject<LaunchMessage | undefined>((sheet as { message?: unknown } | undefined)?.message);
    if (!message) return;
    this.setPendingMessage(message);
    this.setObjectInfo(message);
    this.announce(message);
  }

  setup(): void {
    this.#root = Root.create({ meta: new Metamodel() });
    viewport().add(this.#root);
    if (host()?.KLOR.getClient().isLaptop() ?? true) noteLaptop(); // only laptops have an explorer of its own
    if (!this.isAppEmbedded()) {
      followSyncs(this);
      hearFerrodesk(this);
      new AutomaticSending(this);
      document.addEventListener("backbutton", () => this.goBack());
    }
    void openFirstScreen(this);
  }

  getRootContainer(): Root {
    return this.#root!;
  }

  isAppEmbedded(): boolean {
    return KLOR.getClient().getApplicationParameter("app-type") === "embedded";
  }

  /** The technician's data, which new records and lookups refer to. */
  getUserInfo(): UserInfo {
    return this.#technician;
  }

  getNativeServiceRequest(): typeof Facade {
    return Facade;
  }

  /** Keeps a message until a screen has acted on it. */
  setPendingMessage(message: LaunchMessage): void {
    this.#pendingMessage = message;
  }

  getPendingMessage(): LaunchMessage | undefined {
    return this.#pendingMessage;
  }

  emptyPendingMessage(): void {
    this.#pendingMessage = undefined;
  }

  setObjectInfo({ object, recordID }: LaunchMessage): void {
    this.#objectInfo = { object, objectId: recordID };
  }

  /** The record from which the explorer was opened. */
  getObjectInfo(): { object?: string; objectId?: string } | undefined {
    return this.#objectInfo;
  }

  /** Sends a message to all screens. Screens that are created later read the pending message. */
  announce(message: LaunchMessage): void {
    KLOR.getClient().triggerEvent(new Event("EXTERNAL_MESSAGE", this, message));
  }

  /** Carries out a message from Ferrodesk. */
  externalMessage(message: LaunchMessage | string): void {
    void followFerrodesk(this, KLOR.toObject<LaunchMessage>(message));
  }

  errorFromQDL(error: Parameters<typeof tell>[0]): void {
    void tell(error);
  }

  /** Called when Ferrodesk has sent new records, to replace the device's ids with the org's. */
  updateDependentRecords(data: SentRecords): void {
    this.externalMessage({ action: "SYNC", operation: "INSERT_LOCAL_RECORDS", type: "RESPONSE", data });
  }

  /** Brings the explorer's window to the front. */
  getAppFocus(): void {
    void ask("ASTERWELL.GET_APP_FOCUS");
  }

  goBack(): void {
    if (!closeTopmost()) this.#root?.handleNavigateBack();
  }

  /** Leaves the focused field, which saves it, and resolves when everything entered has been stored. */
  async finish(): Promise<void> {
    (document.activeElement as HTMLElement | null)?.blur();
    await this.#root?.down<RecordPage>("asterwell.record")?.__finish();
    await this.#root?.down<RecordDetails>("asterwell.recordDetails")?.__finish();
    await attributeSaves.end();
    const end = Date.now() + PATIENCE;
    do await new Promise((pass) => setTimeout(pass, 20));
    while (isWriting() && Date.now() < end);
  }

  getSearchResultsLimit(): number {
    return 250;
  }

  blockUI(): void {
    this.#blocks.block();
  }

  unblockUI(): void {
    this.#blocks.unblock();
  }

  /** Shows a spinning ring beside the name while a sync runs in the background. */
  showDataLoading(): void {
    this.#root?.home.showLoading(true);
  }

  hideDataLoading(): void {
    this.#root?.home.showLoading(false);
  }

  /** The type "confirm" asks a question, and calls back with "yes" or "no". */
  showQuickMessage(type: string, message: string, values?: Record<string, string> | Answer, callback?: Answer): void {
    const kind = type.toLowerCase();
    const handler = typeof values === "function" ? values : callback;
    const text = translateWords(message, typeof values === "object" ? values : undefined);
    if (kind === "confirm") void Utils.confirm({ title: translate("GRLENS001_TAG058"), message: text, handler });
    else void alert({ title: translate(TITLES[kind] ?? "GRLENS001_TAG056"), message: text });
  }

  /**
   * Resolves when nobody is typing on the main screen or has a dialog open. On all other screens, the technician waits for the
   * sync anyway.
   */
  async workEnds(): Promise<void> {
    const home = this.#root?.home;
    await home?.tree.workEnds(() => home.element.querySelector(":focus:read-write") !== null);
  }

  showConnectionWarningDialog(choice: RequestChoice): void {
    void this.#connection.ask("weak", choice);
  }

  showConnectionErrorDialog(choice: RequestChoice): void {
    void this.#connection.ask("lost", choice);
  }

  showRequestErrorDialog(choice: RequestChoice): void {
    void this.#connection.ask("refused", choice);
  }
}

KLOR.Package("com.tarvonel.client.asterwell.app").Class("Application", Application);
