/*
 * Drives a delivery engine the way a screen would, so that tests can open, edit, save and leave a
 * page. `open` must come first, since it initialises the engine and starts tracking whether the
 * page is blocked. Each move to another page goes through `#showing`, which waits for the engine's
 * events, while the engine's ready callback rebuilds the editors and grids. A failed load doesn't
 * reject: the wait ends and `isShown` stays false. `save` likewise returns a validation stop as a
 * value instead of throwing.
 */
import { ExtensionRunner } from "#lib/api";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { SaveState } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { PageSave } from "../commands/save-target-record.ts";
import { DeliveryEngineImpl, type DPXPageAction, type DPXPageField, type DPXPageSection } from "../engine.ts";
import { editorFor, type FieldEditor } from "./field-editor.ts";
import { Grid } from "./grid.ts";

/** Why a save was stopped. */
export interface Stop {
  stoppedBy: string;
  /**
   * Holds at least one entry, since `stopOf` falls back to the request's own message.
   */
  messages: string[];
}

/**
 * Events that end a save without an answer to the request; `save` listens for all of them at once.
 */
const STOPS = [
  "DPXDELIVERY.VALIDATION_ERROR",
  "DPXDELIVERY.SAVE_TARGETRECORD_WARNING",
  "DPXDELIVERY.FIELD_UPDATE_VALIDATION_ERROR",
  "DPXDELIVERY.ADV_VALIDATION_ERROR",
  "DPXDELIVERY.NOTIFY_APP_ERROR",
];

/** A transaction with an editor for each field and a grid for each line section, but without a screen. */
export class OpenPage {
  readonly engine = new DeliveryEngineImpl();
  /**
   * Keyed by field name, so if two sections show the same field, the later editor is the one found
   * here.
   */
  readonly editors = new Map<string, FieldEditor>();
  /** The grids by section title. */
  readonly grids = new Map<string, Grid>();
  isShown = false;
  isClosed = false;
  /** Whether the page is covered, so that taps do nothing. */
  #isBlocked = false;
  /**
   * Ends the wait of the latest `#showing`, which replaces it on each move.
   */
  #fail = () => {};

  /** Waits until the record is shown, or has failed to open. */
  async open(processId: string, recordId?: string, additionalInfo?: object): Promise<this> {
    await this.engine.initAsync({ handler: () => undefined });
    this.engine.getEventBus().bind("DPXDELIVERY.CHANGE_APP_STATE", ({ data }) => {
      // Any state other than "block" frees the page.
      this.#isBlocked = (data as { newState?: string }).newState === "block";
    });
    await this.#showing(() =>
      this.engine.run({
        KLOR_processId: processId,
        KLOR_recordId: recordId,
        additionalInfo,
        onReady: { handler: () => this.#build() },
        requestClose: { handler: () => this.close() },
        onLoadFailed: {
          handler: () => {
            this.isShown = false;
            this.#fail();
          },
        },
      }),
    );
    return this;
  }

  /** Goes to a line's own page, and comes back. */
  async visitLine(recordId: string | undefined): Promise<void> {
    await this.goToLine(recordId, "LINE_EDIT");
    await this.leave();
  }

  async goToLine(recordId: string | undefined, processId: string): Promise<void> {
    await this.#showing(() => this.engine.handleInplaceForwardNavigation({ recordId, processId }));
  }

  /** Without saving, returns to the page that was left for this one, or closes. */
  async leave(): Promise<void> {
    // With an empty stack there is no earlier page whose loading could be awaited.
    if (this.engine.getNavigationStack().length === 0) this.cancel();
    else await this.#showing(() => this.engine.handleInplaceBackwardNavigation());
  }

  /** Waits until the page that `move` leads to is shown, or has failed to open. */
  async #showing(move: () => void): Promise<void> {
    const failed = new Promise<void>((resolve) => {
      this.#fail = resolve;
    });
    // Listens before moving, because the event could otherwise fire before anyone hears it.
    // `isShown` is reset before the move too, so that `#build` can set it during the move.
    const shown = this.hears("DATA_LOADED");
    this.isShown = false;
    move();
    await Promise.race([shown, failed]);
    await this.#isFree();
  }

  async #isFree(): Promise<void> {
    // Checks again after each event, since the new state may be another block.
    while (this.#isBlocked) await this.hears("DPXDELIVERY.CHANGE_APP_STATE");
  }

  close(): void {
    this.isClosed = true;
    this.engine.destroy();
  }

  /** Leaves the page without saving. */
  cancel(): void {
    this.engine.handleInplaceBackwardNavigation();
  }

  type(fieldName: string, value: unknown): void {
    // Throws for a name that has no header editor; fields of lines are reached through their grid.
    this.editors.get(fieldName)!.change(value);
  }

  valueOf(fieldName: string): unknown {
    return this.editors.get(fieldName)!.value;
  }

  /** Taps one of the page's own buttons. */
  press(title: string): PromiseLike<unknown> {
    const page = this.engine.getPageMetaData()!;
    const buttons = page.getHeaderMetaModel().getChildNode("actions") as DPXPageAction[];
    return request(this.engine, "DPXDELIVERY.INVOKE_EVENTS", {
      events: buttons.find((button) => button.title === title)!.events,
      data: page.getDataModel().getData()!,
      metadata: page.getRawPageMetaData(),
      deliveryEngine: this.engine,
      additionalInfo: { processId: this.engine.processId },
    });
  }

  grid(title: string): Grid {
    return this.grids.get(title)!;
  }

  /** Saves as the button does. `more` may say what the technician has confirmed, or that a checklist is saved unchecked. */
  async save(more: Partial<PageSave> = {}): Promise<SaveState | Stop> {
    // Values in `more` replace the defaults, but its `additionalInfo` is merged entry by entry, so
    // a test can set one entry there without losing the process id or event type.
    const page = this.engine.getPageMetaData()!;
    const save: PageSave = {
      data: page.getDataModel().getData()!,
      sourceRecordId: this.engine.getSourceRecordId(),
      metadata: page.getRawPageMetaData(),
      deliveryEngine: this.engine,
      ...more,
      additionalInfo: {
        processId: this.engine.processId,
        eventType: "save",
        returnWarningsWithErrors: true,
        sfProcessId: this.engine.additionalInfo.sfProcessId,
        ...more.additionalInfo,
      },
    };
    // Set up before the request is sent, so that a stop raised while it is being handled isn't
    // missed. Whichever comes first, answer or stop, becomes the outcome.
    const stopped = Promise.race(STOPS.map((name) => this.hears(name).then((data) => stopOf(name, data))));
    const name = page.getProcessType() === "CHECKLIST" ? "CHECKLISTRECORD" : "TARGETRECORD";
    const answer = request(this.engine, `DPXDELIVERY.SAVE_${name}`, save);
    const outcome = await Promise.race([answer, stopped]);
    // Extensions hear only of saves that went through.
    if ("stoppedBy" in outcome || outcome.error) return outcome;
    const { details = {}, ...header } = save.data.getRawValues();
    // One flat list, with the header first and without its `details`: two sections with 3 and 1
    // lines give 5 records.
    const changedData = [header, ...Object.values(details).flatMap(({ lines }) => lines)];
    await ExtensionRunner.run(this, "com.tarvonel.client.onDataChange", {
      type: "EDIT",
      engine: this.engine,
      changedData,
    });
    return outcome;
  }

  /**
   * Hears one event only, then unbinds itself and resolves with the event's data. It has no time
   * limit, so it stays pending if the event never comes.
   */
  hears(name: string): Promise<unknown> {
    const bus = this.engine.getEventBus();
    return new Promise((resolve) => {
      const hear = ({ data }: { data?: unknown }) => {
        bus.unbind(name, hear);
        resolve(data);
      };
      bus.bind(name, hear);
    });
  }

  #build(): void {
    this.isShown = true;
    // The same engine serves one page after another, so the editors and grids of the page before
    // must go. Those that a test still holds belong to the old page.
    this.editors.clear();
    this.grids.clear();
    const page = this.engine.getPageMetaData()!;
    const sections = page.getHeaderMetaModel().getChildNode("sections") as DPXPageSection[];
    for (const field of sections.flatMap((section) => section.getChildNode("fields") as DPXPageField[])) {
      this.editors.set(field.fieldName, editorFor(field));
    }
    const details = page.lineSections;
    for (const section of details) this.grids.set(section.title, new Grid(section));
  }
}

function stopOf(stoppedBy: string, data: unknown): Stop {
  const { request } = data as { request: { result?: Record<string, { message: string }[]>; message?: unknown } };
  // A result of {a: [x], b: [y, z]} gives the messages of x, y and z in one list.
  const issues = Object.values(request.result ?? {}).flat();
  return { stoppedBy, messages: issues.length > 0 ? issues.map(({ message }) => message) : [String(request.message)] };
}
