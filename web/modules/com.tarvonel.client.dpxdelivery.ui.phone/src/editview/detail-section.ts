import { escapeMarkup } from "#lib/utils";
import type { DPXPageDetail, FlatLines, Validation } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { SectionLines, type WrongLine } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import type { LineEditingView, LineSection } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import type { PageDataSet } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { translatePage } from "#toolkit/core/texts";
import { cellText } from "#toolkit/fields/cell-texts";
import { type AccordionOptions, KLORAccordionPanel } from "#toolkit/shared/controls";
import type { KLORStore } from "#toolkit/shared/data";
import { define, type Item, type Model } from "#toolkit/toolkit";

interface Settings extends AccordionOptions {
  sectionModel: DPXPageDetail;
  view: LineEditingView;
  /** Whether the page is read-only. */
  readOnly?: boolean;
}

/** A line section of a page, such as its parts. Each line is a button that opens it for editing. */
class DetailSection extends KLORAccordionPanel implements LineSection {
  declare readonly __settings: Settings;
  readonly #lines = new SectionLines(this, true);
  #drawing?: ReturnType<typeof setTimeout>;

  protected override __construct(): void {
    super.__construct();
    for (const event of ["refresh", "add", "remove", "update"]) {
      this.getStore().on(event, () => this.#drawSoon());
    }
    this.#lines.bind();
    this.updateUI();
  }

  getStore(): KLORStore {
    return this.#lines.store;
  }

  getSectionModel(): DPXPageDetail {
    return this.__settings.sectionModel;
  }

  getView(): LineEditingView {
    return this.__settings.view;
  }

  /** Draws only once for several changes in quick succession. */
  #drawSoon(): void {
    clearTimeout(this.#drawing);
    this.#drawing = setTimeout(() => this.isDestroyed || this.updateUI(), 1);
  }

  protected override updateExpanded(isExpanded: boolean): void {
    super.updateExpanded(isExpanded);
    if (isExpanded) this.updateUI();
  }

  /** Draws the lines only if the section is expanded, since hundreds of them take a phone a while. */
  updateUI(): void {
    clearTimeout(this.#drawing);
    const { readOnly = false } = this.__settings;
    const { allowNewLines, __mistake: mistake } = this.getSectionModel();
    const canAdd = !readOnly && allowNewLines;
    this.setTitle(this.#lines.title);
    this.removeInnerItems();
    if (!this.getExpanded()) return;
    this.add([
      ...(mistake ? [{ xtype: "klor.label", cls: "x-empty-text", text: mistake }] : []),
      ...this.getStore()
        .getAll()
        .map((line) => this.#wayTo(line)),
      ...(canAdd ? [this.#addButton()] : []),
    ]);
  }

  /** Also expands the section, so that its lines can be seen. */
  override scrollIntoView(): void {
    this.setExpanded(true);
    super.scrollIntoView();
  }

  __openLine(line: WrongLine): void {
    this.#lines.openWrong(line);
  }

  setValueHandler(...lines: Parameters<SectionLines["show"]>): void {
    this.#lines.show(...lines);
  }

  getValueHandler(): FlatLines {
    return this.#lines.read();
  }

  validationHandler(): Validation {
    return this.#lines.validate();
  }

  errorCorrectionhandler(params?: unknown): void {
    (this.getView() as LineEditingView).errorCorrectionhandler(this, params);
  }

  #wayTo(line: Model): Item {
    const [first] = this.#lines.fields;
    const text = first ? cellText(first, line.get(first.fieldName)) : line.get("Name");
    const name = String(text || translatePage("TAG0061", "No Name"));
    return {
      xtype: "klor.button",
      cls: "dpx-leads-on",
      iconCls: "icon-chevron-right",
      iconAlign: "right",
      text: escapeMarkup(name),
      handler: () => this.#lines.open(line, this.__settings.readOnly ? "linedetails" : "editdetails"),
    };
  }

  #addButton(): Item {
    return {
      xtype: "klor.button",
      iconCls: "icon-plus",
      text: translatePage("TAG0027", "Add"),
      handler: () => this.getView().addNew(this, this.getSectionModel()),
    };
  }

  /** The new line has pushed the "Add" button down. Scrolls it back within reach, for when the line is filled in. */
  onAddRecordsComplete(_count: number, records: PageDataSet[]): void {
    if (this.isDestroyed) return;
    this.updateUI();
    this.getInnerItems().at(-1)?.element.scrollIntoView({ block: "nearest" });
    this.#lines.openAdded(records);
  }
}

define("com.tarvonel.client.dpxdelivery.ui.phone.editview.DetailSection", "dpx.delivery.editlineitems", DetailSection);
