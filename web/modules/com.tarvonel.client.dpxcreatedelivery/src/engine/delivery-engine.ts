/*
 * Shows the screen of what can be created and fills it from one request. The model is made once
 * with the engine and shared with the root and the recents, so a later run refills it instead of
 * replacing it. run puts up the screen before it asks, then hands the answer, or false after a
 * failure, to onGetCreateInfoCompleted, which fills the model first and only then runs the root.
 */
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
import type { CreateProcess } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxcreateutils";
import { translateWords } from "#toolkit/core/texts";
import { CreateMetaModel, type CreateRecentsModel } from "./create-models.ts";

const DPXCreateDeliveryEngineEventBus = declareEventBus(
  "com.tarvonel.client.dpxcreatedelivery.impl",
  "EventBus",
  "DPXCreateDeliveryEngineEventBus",
);

interface InitOptions extends Callback {
  titleChangedHandler?(title: string): void;
}

interface CreateRoot extends EngineRoot {
  setDataModel(model: CreateMetaModel): void;
  setHeight(height: number): void;
  run(): void;
}

/** Knows what a technician can create. */
export class DeliveryEngineImpl extends FeatureEngine {
  protected override readonly viewName = "DPXCREATEDELIVERY.VIEW";
  protected override readonly busClass = DPXCreateDeliveryEngineEventBus;

  declare protected root?: CreateRoot;

  readonly #model = CreateMetaModel.create(this);
  #tellTitle?: (title: string) => void;

  override initAsync(options: InitOptions): PromiseLike<void> {
    // Bound here because the handler is later called without its object. Without a handler, title
    // changes are dropped.
    this.#tellTitle = options.titleChangedHandler?.bind(options.context);
    return super.initAsync(options);
  }

  /** Reads again what can be created. If that fails, the technician is told and the list stays empty. */
  override async run(options: EngineOptions = {}): Promise<void> {
    this.#showScreen(options);
    const reading = request(this, "DPXCREATEDELIVERY.GET_CREATE_PROCESSES_INFO", {});
    // A failed request becomes false, so success and failure take the same way from here.
    this.onGetCreateInfoCompleted(await withFallback(reading, (): false => false));
  }

  #showScreen(options: EngineOptions): void {
    // A root from an earlier run is kept: it gets the same model again, and is neither created nor
    // measured a second time.
    if (this.root) {
      this.options = options;
      this.root.setDataModel(this.#model);
      return;
    }
    this.createRoot(options, { dataModel: this.#model, recentsModel: this.getRecentsModel() });
    this.#fitScreen();
  }

  #fitScreen(): void {
    if (!this.root) return;
    followWindow(this);
    this.root.setHeight(document.body.clientHeight);
  }

  /** Shows what can be created. */
  onGetCreateInfoCompleted(processes: CreateProcess[] | false): void {
    // An empty array is truthy, so having nothing to create isn't told as a failure.
    if (!processes) {
      this.tellFailure(translateWords("What can be created could not be read. Please open this page again."));
    }
    // Reached with false too, so processData has to accept it.
    this.#model.processData(processes);
    this.root?.run();
    this.tellReady();
  }

  onAppTitleChanged(title: string): void {
    this.#tellTitle?.(title);
  }

  getDataModel(): CreateMetaModel {
    return this.#model;
  }

  getRecentsModel(): CreateRecentsModel {
    return this.#model.getRecents();
  }
}

KLOR.Package("com.tarvonel.client.dpxcreatedelivery.engine").Class("DeliveryEngineImpl", DeliveryEngineImpl);
