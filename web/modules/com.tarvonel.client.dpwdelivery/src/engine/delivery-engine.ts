import { News } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import {
  type Callback,
  declareEventBus,
  type EngineOptions,
  type EngineRoot,
  FeatureEngine,
  followWindow,
} from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { WizardReply } from "#modules/com.tarvonel.client.offline.sal.model/src/dpwdeliveryutils";
import type { OfflineRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { WizardInfoModel } from "./wizard-models.ts";

export interface InitOptions extends Callback {
  /** Returns the record if the caller already has it, so that it needn't be read again. */
  getRecord?(): OfflineRecord | null | undefined;
}

export interface RunOptions extends EngineOptions {
  recordId?: string;
  objectName?: string;
  /** Shown on the engine's own screen before the first answer, and if there are no wizards. */
  msgInit?: string;
  msgEmpty?: string;
}

/** The engine's own screen. Pages that show the wizards in a menu have none. */
interface RootContainer extends EngineRoot {
  render(elementId: string): void;
  run(): void;
  setSpinnerMsg(): void;
  setEmptyMsg(): void;
  clearMessagePanel(): void;
}

const DPWDeliveryEngineEventBus = declareEventBus("com.tarvonel.client.dpwdelivery.impl", "DPWDeliveryEngineEventBus");

/**
 * Finds out what can be done with a record. A page that shows the record creates its own engine and listens to it:
 *
 *     engine.getEventBus().bind("DATA_LOADED", ({ data }: Event<WizardInfoModel>) => showMenu(data!.getWizards()));
 *     engine.initAsync({ handler: () => engine.run({ onReady: { handler: () => … engine.update(recordId, objectName) } }) });
 */
export class DeliveryEngineImpl extends FeatureEngine {
  protected override readonly viewName = "DPWDELIVERY.VIEW";
  protected override readonly busClass = DPWDeliveryEngineEventBus;
  declare protected options: RunOptions;
  declare protected root?: RootContainer;
  readonly #logger = KLOR.getLoggingService().getLogger("DPW-ENGINE-IMPL");
  readonly #wizards = WizardInfoModel.create(this);
  #getRecord?: () => OfflineRecord | null | undefined;
  /** The numbers of the latest question, and of the latest one that was answered. */
  #asked = 0;
  #answered = 0;

  /** May be called again with each load of the record. Requests are still answered only once. */
  override initAsync({ getRecord, ...callback }: InitOptions): PromiseLike<void> {
    if (getRecord) this.#getRecord = getRecord.bind(callback.context);
    return super.initAsync(callback);
  }

  /** Without `onReady`, the engine has the page to itself and draws its own screen. */
  override run(options: RunOptions = {}): void {
    this.#logger.debug("Wizard is running!!!");
    const { onReady, msgInit, msgEmpty } = options;
    this.createRoot(options, { dataModel: this.#wizards, msgInit, msgEmpty });
    if (!onReady) this.#fillPage();
    if (options.recordId) void this.update(options.recordId);
    else this.tellReady();
  }

  #fillPage(): void {
    this.root?.render(KLOR.getDisplayRootId());
    this.options.recordId = KLOR.getUrlParameter("RecordId");
    followWindow(this);
  }

  /** Loads the wizards of the record. Fires "DATA_LOADED" when they are there. After a failure, the earlier ones stay. */
  async update(recordId?: string, objectName?: string): Promise<void> {
    if (!recordId) return;
    Object.assign(this.options, { recordId, objectName });
    const question = ++this.#asked;
    this.root?.setSpinnerMsg();
    const runner = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpw.platformspecifics");
    const asking = request(this, "DPWDELIVERY.GET_WIZARD_INFO", {
      RecordId: recordId,
      Record: this.#getRecord?.(),
      objectName,
      ActionTypes: runner?.getSupportedActionTypes(),
    });
    const reply = await withFallback(asking, () => undefined);
    if (question < this.#answered) return; // a later question was answered first
    if (!reply) return this.onGetWizardInfoFailed();
    this.#answered = question;
    this.onGetWizardInfoCompleted(reply);
  }

  reload(): Promise<void> {
    return this.update(this.options.recordId, this.options.objectName);
  }

  onGetWizardInfoFailed(): void {
    this.root?.setEmptyMsg();
  }

  onGetWizardInfoCompleted(reply: WizardReply): void {
    this.#wizards.processData(reply);
    this.root?.run();
    if (reply.DPWs.length > 0) this.root?.clearMessagePanel();
    this.tellReady();
    this.getEventBus().triggerEvent(new News("DATA_LOADED", this, this.#wizards));
  }

  clearContent(): void {
    this.root?.clearMessagePanel();
  }

  getDataModel(): WizardInfoModel {
    return this.#wizards;
  }

  /** The engine has no texts of its own. */
  translate(key: string): string {
    return key;
  }
}

KLOR.Package("com.tarvonel.client.dpwdelivery.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
