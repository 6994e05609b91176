/*
 * Builds the dialog in which a technician settles a refused change, and stores the answer.
 * openConflict turns a record into settings and shows the box; the box works out the possible
 * choices from the kind of refusal and keeps the current one until Apply. Apply sends it with the
 * UPDATE_CONFLICT request, and the answer decides whether the dialog stays open, confirms the
 * choice or says that it came too late. Text from the record or the server is escaped here before
 * it goes into a label.
 */
import { escapeMarkup, KLOR } from "#lib/utils";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Resolution } from "#modules/com.tarvonel.client.toolspages/src/commands";
import {
  type Choice,
  convertErrorMessageTimezone,
  type DetailedConflict,
  differencesOf,
  formatErrorTime,
  isFile,
  nameToShow,
  priceOf,
  recordOpener,
  resolutionPanel,
  tellChoiceCameLate,
  tellChoiceNotStored,
} from "#modules/com.tarvonel.client.toolspages/src/screens";
import { KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translate, translateWords } from "#toolkit/core/texts";
import { define, type Item, type PanelOptions } from "#toolkit/toolkit";

export interface ConflictResolveOptions extends PanelOptions {
  record: DetailedConflict;
  /** The record's kind and name. */
  objectType?: string;
  /** False if the record has no name. */
  name?: string | false | null;
  /** The server's message. */
  syncDetails?: string | null;
  /** Whether to name the record, with a button that opens it. */
  showViewInfo?: boolean;
  /** Called once the choice is stored. */
  applyHandler?(action: Resolution | null, record: DetailedConflict): void;
}

const LATER = "You can change the resolution at any time before the next sync.";
const OUTCOMES: Record<string, string> = {
  CLIENT_OVERRIDE: `Your changes will be kept.</br></br>${LATER}`,
  SERVER_OVERRIDE: `All changes will be lost. If you make additional changes before the next sync, you will be asked again.</br></br>${LATER}`,
  CLIENT_DELETE: `This item will be deleted.</br></br>${LATER}`,
};
const FILE_DELETED = `This file will be deleted.</br></br>${LATER}`;
const UNDECIDED = "This item will remain in conflict.</br></br>Changes will not be synchronized.";

/** Says why the server refused a change, and asks what the next data sync should do with it. Shown in a dialog. */
export class ConflictResolveMsgBox extends KLORPanel<ConflictResolveOptions> {
  /**
   * Null means that nothing has been chosen, while an empty string is the choice "Decide later".
   * Both are sent as they are on Apply.
   */
  #choice: Resolution | null = null;

  /**
   * Width and cls stand before the spread, so the caller's settings can replace them; items stands
   * after it and can't be replaced.
   */
  protected override __prepare(settings: ConflictResolveOptions): ConflictResolveOptions {
    const { record, objectType, name, syncDetails, showViewInfo } = settings;
    const choices = choicesOf(record);
    // Takes over an earlier choice only if it is still on offer. A stored CLIENT_DELETE, for
    // example, isn't among the choices of a "conflict" record, so the box opens with null.
    this.#choice = choices?.find(({ value }) => value === record.override_flag)?.value ?? null;
    const explanation =
      'This item could not be synchronized. Please refer to the details below and choose an option. If you need to review this item, choose "Decide later"';
    return {
      width: "100%",
      cls: "tools-conflict-box",
      ...settings,
      items: [
        {
          xtype: "klor.headerbar",
          leftItem: button("Cancel", () => this.#close()),
          centerItem: translateWords("Sync Conflict"),
          rightItem: { ...button("Apply", () => void this.__doApply()), itemId: "apply", cls: "x-main-button" },
        },
        { xtype: "klor.label", text: translateWords(showViewInfo ? `${explanation}.` : explanation) },
        ...(showViewInfo ? [this.#identity(objectType, name)] : []),
        {
          xtype: "klor.label",
          cls: "tools-conflict-details",
          text: linesOf(syncDetails) + differencesOf(record) + timesOf(record),
        },
        ...(choices ? resolutionPanel(choices, this.#choice, (choice) => this.#choose(choice)) : []),
      ],
    };
  }

  /**
   * The View button appears only where a record opener is available; without one the name stands
   * alone.
   */
  #identity(objectType?: string, name?: ConflictResolveOptions["name"]): Item {
    const lines = [
      { xtype: "klor.label", cls: "tools-subheader", text: escapeMarkup(objectType || "") },
      { xtype: "klor.label", text: escapeMarkup(name || "") },
    ];
    return {
      xtype: "klor.horizontalpanel",
      cls: "tools-conflict-identity",
      valign: "center",
      items: [
        { xtype: "klor.verticalpanel", flex: 1, items: lines },
        ...(recordOpener() ? [button("View", () => this.#showRecord())] : []),
      ],
    };
  }

  #choose(choice: Resolution): void {
    this.#choice = choice;
  }

  async __doApply(): Promise<void> {
    const { record, applyHandler } = this.__settings;
    const apply = this.down("#apply")!;
    apply.disable(); // a second tap would confirm the same choice again
    const synchronizer = KLOR.getCurrentApplication()!;
    // Three answers are told apart below: false means not stored, another falsy value means that
    // the choice came too late, and a truthy one means stored.
    const isStored = await request(synchronizer, "TOOLSPAGES.UPDATE_CONFLICT", { action: this.#choice, record });
    // The dialog stays open with its choice and the button works again, so the technician can
    // retry. The strict comparison matters: a plain falsy test would also catch the late case.
    if (isStored === false) {
      apply.enable();
      tellChoiceNotStored();
      return;
    }
    if (isStored) {
      // Called before the message is awaited, so that a list behind the dialog can refresh without
      // waiting for the technician to dismiss it.
      applyHandler?.(this.#choice, record);
      await KLOR.Msg.alert({ text: translateWords(outcomeOf(this.#choice, record)) });
    } else await tellChoiceCameLate();
    this.#close();
  }

  /**
   * The dialog closes once the record has been shown. If there is no opener by now, the whole
   * chain is skipped and the dialog stays.
   */
  #showRecord(): void {
    const { detailId, Id } = this.__settings.record;
    void recordOpener()
      ?.showRecord({ key: detailId || Id })
      .then(() => this.#close());
  }

  /**
   * Destroys the dialog around this panel, not just the panel, which would leave an empty frame.
   */
  #close(): void {
    this.parent?.destroy();
  }
}

/** Shows why a change was refused, and asks what to do with it. On the record's own page, the record needn't be named. */
export function openConflict(
  record: DetailedConflict,
  { applyHandler, showViewInfo = true }: Pick<ConflictResolveOptions, "applyHandler" | "showViewInfo"> = {},
): void {
  const { error_type, error_message = "", label, nameValue, times, reason } = record;
  // Only a "conflict" message has its times converted; an "error" message is passed on unchanged.
  // Neither is shown when the record has times of its own: then the reason takes its place, and
  // timesOf adds the times.
  const details = error_type === "conflict" ? convertErrorMessageTimezone(error_message) : error_message;
  KLOR.showDialog(
    {
      xtype: "tools.conflictresolvemsgbox",
      record,
      objectType: label,
      name: nameToShow(nameValue),
      syncDetails: times ? reason : details,
      showViewInfo,
      applyHandler,
    },
    {
      cls: "tools-conflict-resolution",
      height: "auto",
      width: 520,
      scrollable: "vertical",
      layout: "default",
    },
  );
}

/**
 * A file gets its own wording for CLIENT_DELETE. Null and the empty string have no entry in
 * OUTCOMES, so both end at UNDECIDED.
 */
function outcomeOf(choice: Resolution | null, record: DetailedConflict): string {
  if (choice === "CLIENT_DELETE" && isFile(record)) return FILE_DELETED;
  return OUTCOMES[choice ?? ""] ?? UNDECIDED;
}

function timesOf({ times }: DetailedConflict): string {
  if (!times) return "";
  // Puts a T in place of the first space, so "2026-03-29 10:15:00" is formatted as
  // "2026-03-29T10:15:00".
  const [server, device] = [times.server, times.device].map((time) => formatErrorTime(time.replace(" ", "T")));
  const text = translateWords("Office: {{server}} · this device: {{device}}", { server, device });
  return `<span class="tools-times">${escapeMarkup(text)}</span>`;
}

/**
 * Escapes first and adds the line breaks afterwards; the other way round, the breaks themselves
 * would be escaped and appear as text.
 */
function linesOf(text?: string | null): string {
  return escapeMarkup(text || "").replaceAll("\n", "<br>");
}

function button(text: string, handler: () => void): Item {
  return { xtype: "klor.button", text: translateWords(text), handler } as Item;
}

/** The possible choices depend on why the change was refused. */
function choicesOf(record: DetailedConflict): Choice[] | undefined {
  // Undefined, for a type that is neither "conflict" nor "error", leaves the resolution panel out
  // altogether. The "Decide later" value is an empty string, not null, so that it can be stored
  // and found again as a choice.
  const { error_type, operation } = record;
  if (error_type === "conflict") {
    return [
      { label: translateWords("Keep my changes and replace server version"), value: "CLIENT_OVERRIDE" },
      {
        label: translateWords("Lose my changes and use server version"),
        value: "SERVER_OVERRIDE",
        price: priceOf(record),
      },
      { label: translateWords("Decide later"), value: "" },
    ];
  }
  if (error_type !== "error") return undefined;
  // A refused insert has no server version to go back to, so removal takes the place of
  // SERVER_OVERRIDE. An inserted file, for example, offers Retry, "Remove file permanently" and
  // "Decide Later".
  const isNew = operation === "insert";
  const removal = isFile(record) ? "Remove file permanently" : "Remove record permanently";
  return [
    { label: translate("IPAD006_TAG185", "Retry"), value: "CLIENT_OVERRIDE" },
    isNew
      ? { label: translateWords(removal), value: "CLIENT_DELETE" }
      : {
          label: translateWords("Lose my changes and use server version"),
          value: "SERVER_OVERRIDE",
          price: priceOf(record),
        },
    { label: translate("IPAD006_TAG151", "Decide Later"), value: "" },
  ];
}

define(
  "com.tarvonel.client.toolspages.ui.largemodern.api.ConflictResolveMsgBox",
  "tools.conflictresolvemsgbox",
  ConflictResolveMsgBox,
);
