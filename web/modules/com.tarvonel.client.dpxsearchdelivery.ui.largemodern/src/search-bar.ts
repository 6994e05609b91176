import { KLOR } from "#lib/utils";
import type { Criteria } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
import type { MatchOperator } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchdeliveryoperations";
import { type BoxPanelOptions, KLORHorizPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import type {
  KLORCheckboxField,
  KLORPicklistField,
  KLORTextField,
} from "#modules/com.tarvonel.client.ui.components.modern/src/form";
import { translateSearchWords } from "#toolkit/core/texts";
import { type Button, define, type ItemSettings } from "#toolkit/toolkit";
import { operatorStore, recordLimitStore } from "./key-value-store.ts";
import { recordLimits } from "./record-limits.ts";

export interface SearchBarOptions extends BoxPanelOptions {
  /** The choices, and the one that is selected at first. */
  recordLimits?: number[];
  defaultRecordLimit: number;
  onlineSearchEnabled: boolean;
  /** Called by a tap on the button that searches, and by the Enter key. */
  searchTapHandler?: () => void;
}

/** Two taps within this time count as one: a gloved finger easily taps twice. */
const ONE_TAP = 500;

/**
 * The criteria of a search, and where to search. After a search, and until the criteria change, the button resets the bar and
 * fires "reset" (bar). Another number of records needs no button: it fires "limit" (bar, number of records) at once.
 */
export class DpxSearchBar extends KLORHorizPanel<SearchBarOptions> {
  /** The criteria of the results on screen. */
  #answered?: Criteria;
  #isResetting = false;
  /** Whether the technician has asked for results that haven't come yet. */
  #isAwaiting = false;
  #tappedAt = Number.NEGATIVE_INFINITY;

  protected override __prepare(settings: SearchBarOptions): SearchBarOptions {
    const { defaultRecordLimit, onlineSearchEnabled } = settings;
    const limits = settings.recordLimits ?? recordLimits(defaultRecordLimit, undefined);
    const listeners = { change: () => this.#handleChange() };
    const choice = (itemId: string, name: string): ItemSettings => ({
      xtype: "klor.field.picklist",
      itemId,
      ariaLabel: name,
      displayField: "opLabel",
      valueField: "opValue",
      clearIcon: false,
      listeners,
    });
    const [term, show] = [translateSearchWords("Search term"), translateSearchWords("Show")];
    return super.__prepare({
      ...settings,
      recordLimits: limits,
      valign: "middle",
      cls: "dpxsearch-bar",
      items: [
        { ...choice("operator", translateSearchWords("Operator")), store: operatorStore(), value: "Contains" },
        {
          xtype: "klor.field.text",
          itemId: "keyWord",
          name: "keyWord",
          flex: 1,
          minWidth: 60,
          ariaLabel: term,
          placeHolder: term,
          enableBarcode: false,
          autoCapitalize: false,
          listeners: { ...listeners, action: (field: KLORTextField) => this.#searchByKey(field) },
        },
        { xtype: "klor.label", text: show },
        {
          ...choice("recordLimit", show),
          store: recordLimitStore(limits),
          value: defaultRecordLimit,
          listeners: { change: () => this.#changeLimit() },
        },
        {
          xtype: "klor.field.checkbox",
          itemId: "includeOnline",
          name: "includeOnline",
          label: translateSearchWords("Include Online"),
          hidden: !onlineSearchEnabled,
          listeners,
        },
        { xtype: "klor.button", itemId: "searchButton", handler: () => this.#tap() },
      ],
    });
  }

  override initialize(): void {
    super.initialize();
    this.#offerReset(false);
    const { __input: input } = this;
    input.autofocus = KLOR.getClient().isLaptop(); // on a tablet, the on-screen keyboard would cover the results
    input.addEventListener("input", () => this.#handleChange(), { signal: this.__lifetime });
  }

  get __input(): HTMLInputElement {
    return this.#term.__input;
  }

  get #term(): KLORTextField {
    return this.down<KLORTextField>("#keyWord")!;
  }

  get #online(): KLORCheckboxField {
    return this.down<KLORCheckboxField>("#includeOnline")!;
  }

  getCriteria(): Criteria {
    const read = (itemId: string) => this.down<KLORTextField | KLORPicklistField>(`#${itemId}`)!.getValue();
    return {
      operator: (read("operator") as MatchOperator) || "Contains",
      keyWord: String(read("keyWord") ?? "").trim(), // keyboards add a blank to the words they suggest
      recordLimit: Number(read("recordLimit")),
    };
  }

  setCriteria({ operator, keyWord, recordLimit }: Criteria): void {
    const { recordLimits = [], defaultRecordLimit } = this.__settings;
    this.down<KLORPicklistField>("#operator")!.setValue(operator);
    this.#term.setValue(keyWord);
    const limit = recordLimits.includes(recordLimit) ? recordLimit : defaultRecordLimit;
    this.down<KLORPicklistField>("#recordLimit")!.setValue(limit);
  }

  get #initialCriteria(): Criteria {
    return { operator: "Contains", keyWord: "", recordLimit: this.__settings.defaultRecordLimit };
  }

  /**
   * Called when a search has begun. The server is searched only if the technician asks for it each time, since it may be slow.
   */
  __showAnswered(wasOnline: boolean): void {
    this.#answered = this.getCriteria();
    this.#online.uncheck();
    this.#online.setLabel(
      wasOnline ? translateSearchWords("Refresh Online Items") : translateSearchWords("Include Online"),
    );
    this.#offerReset();
  }

  setConnected(isConnected: boolean): void {
    this.#online.setDisabled(!isConnected);
  }

  #handleChange(): void {
    if (this.#isResetting && (!this.#isAnswered() || this.__includesOnline)) this.#offerReset(false);
  }

  /** Whether the results on screen match the bar's criteria, whatever the number of records. */
  #isAnswered(): boolean {
    const { operator, keyWord } = this.getCriteria();
    return operator === this.#answered?.operator && keyWord === this.#answered.keyWord;
  }

  /** Whether the technician wants to search the server, too. */
  get __includesOnline(): boolean {
    return this.#online.isChecked();
  }

  /** Called when results have come. Returns whether the technician has waited for them, with the keyboard focus in the term. */
  __endWaiting(): boolean {
    const hasWaited = this.#isAwaiting && this.#isAnswered() && document.activeElement === this.__input;
    this.#isAwaiting = false;
    return hasWaited;
  }

  #changeLimit(): void {
    if (!this.#isAnswered()) return;
    this.#answered = this.getCriteria();
    if (!this.__includesOnline) this.#offerReset();
    this.fire("limit", this, this.#answered.recordLimit);
  }

  /** Makes the button say "Reset" or "Search". By default, it offers a reset if the criteria differ from the initial ones. */
  #offerReset(isOffered = JSON.stringify(this.#answered) !== JSON.stringify(this.#initialCriteria)): void {
    this.#isResetting = isOffered;
    const button = this.down<Button>("#searchButton")!;
    button.setText(isOffered ? translateSearchWords("Reset") : translateSearchWords("Search"));
    button.toggleCls("x-main-button", !isOffered);
  }

  #tap(): void {
    const isSecondTap = performance.now() - this.#tappedAt < ONE_TAP;
    this.#tappedAt = performance.now();
    if (isSecondTap) return;
    if (this.#isResetting) this.#reset();
    else this.#search();
  }

  /** Searches when the Enter key is pressed. On a tablet, the on-screen keyboard would cover the results, so it is closed. */
  #searchByKey(field: KLORTextField): void {
    if (!KLOR.getClient().isLaptop()) field.blur();
    this.#search();
  }

  #search(): void {
    this.#isAwaiting = true;
    this.__settings.searchTapHandler?.();
  }

  #reset(): void {
    this.#answered = undefined;
    this.setCriteria(this.#initialCriteria);
    this.__showAnswered(false);
    this.fire("reset", this);
  }
}

define("com.tarvonel.client.dpxsearchdelivery.ui.largemodern.api.DpxSearchBar", "dpxsearch.dpxsearchbar", DpxSearchBar);
