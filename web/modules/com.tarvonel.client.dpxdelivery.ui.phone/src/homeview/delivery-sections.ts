/*
 * Shows a row for each line section of a record, and two more for documents and images unless the
 * layout hides attachments. The rows come from the layout and have no numbers at first; lines are
 * counted when the data arrives, files by an asynchronous count that also runs after a return to
 * the page and after a sync of attachments. Layout and counts meet in one store, from which the
 * list is drawn, so the rows must exist before anything is counted. A tap leads to the screen that
 * the row's sectionType names.
 */
import { html, type TemplateResult } from "lit-html";
import { KLOR } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DPXPageDetail, DPXPageDetails, DPXPageModel } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens";
import { whenBack } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields/tap-guards";
import { countFiles } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import type { BoxPanelOptions } from "#toolkit/shared/controls";
import { KLORModel, type KLORStore } from "#toolkit/shared/data";
import { KLORCard } from "#toolkit/shared/navigation";
import { type Accessors, type Defaults, define, type Model, type Row } from "#toolkit/toolkit";

/** A row that opens the lines of a section, or the record's files. */
export class DeliverySectionsModel extends KLORModel {
  /**
   * The count starts as an empty string, so a section called Parts reads "Parts ()" until its
   * number is known. Id is a layout id for line sections, but the record's id for the two rows of
   * files.
   */
  static override readonly fields = ["name", { name: "count", defaultValue: "" }, "Id", "sectionType"];
}

interface Contents {
  view?: TransactionView;
  /** The line sections of the page. */
  model?: DPXPageDetails;
}

interface SectionsOptions extends BoxPanelOptions, Contents {}

/** The list of a record's line sections and kinds of files, with the number of items in each. */
export interface DeliverySections extends Accessors<Required<Contents>> {}
export class DeliverySections extends KLORCard<SectionsOptions> {
  static override readonly options: Defaults<DeliverySections> = {
    ...KLORCard.options,
    scrollable: "vertical",
    view: undefined,
    model: undefined,
  };

  readonly #store = KLOR.create<KLORStore>("klor.store", { model: DeliverySectionsModel });

  override initialize(): void {
    super.initialize();
    this.add({
      xtype: "klor.list",
      cls: "klor-list dpx-sections",
      ariaLabel: translatePage("TAG0080", "Sections"),
      itemHeight: null,
      disableContainerScrollable: true, // with so few rows, the list needn't measure them
      store: this.#store,
      itemTpl: drawSection,
      listeners: { select: (_list: unknown, row: Model) => this.onSectionSelect(row) },
    });
    whenBack(this, this.getView(), () => void this.#countFiles()); // files may have been added or deleted there
    // files arrive after the records, and only records make the page reload
    this.getView().bind(syncManager(), "SYNC_ATTACHMENTS_COMPLETED", () => void this.#countFiles());
  }

  get isEmpty(): boolean {
    return this.#store.getCount() === 0;
  }

  /**
   * Makes the rows from the layout alone, so the sections can be listed before the record's data
   * has been loaded.
   */
  protected updateModel(model: DPXPageDetails): void {
    const lines = model.getChildNode("details") as DPXPageDetail[];
    const rows: Row[] = lines.map(({ title, layoutId }) => ({ name: title, Id: layoutId, sectionType: "lineitems" }));
    // The view's engine must already have its page layout, because the header is read from it
    // without a check.
    const hasFiles = !this.getView().deliveryEngine.getMetaModel()!.getHeaderMetaModel().getAttachmentsHidden();
    if (hasFiles) {
      // Both rows of files carry the record's id, which #countFiles later reads back from the
      // store.
      const Id = this.getView().getOption("KLOR_recordId") as string | undefined;
      rows.push({ name: translatePageWords("Attached Documents"), Id, sectionType: "documentitems" });
      rows.push({ name: translatePageWords("Attached Images/Video"), Id, sectionType: "imageitems" });
    }
    this.#store.setData(rows);
  }

  async #countFiles(): Promise<void> {
    // The rows for documents and images are added together, so the first stands for both. Without
    // it attachments are hidden, and counting them would be wasted.
    const files = this.#store.getAll().find((row) => row.get("sectionType") === "documentitems");
    if (!files) return;
    const recordId = files.get("Id") as string | undefined;
    const { documents, images } = await countFiles(this.getView().deliveryEngine, recordId);
    // The page may have been closed while the files were being counted.
    if (this.isDestroyed) return;
    this.#count("documentitems", () => documents);
    this.#count("imageitems", () => images);
  }

  onDataUpdated(data: DPXPageModel): void {
    // A section's layout id is part of the path to its data: the row with the Id "L1" gets the
    // number of lines in "details.L1".
    this.#count("lineitems", (row) => data.getDetailValueFromPath(`details.${row.get("Id")}`).lines.length);
    void this.#countFiles();
  }

  /**
   * Sets the number of each row of one kind. The function receives the row because line sections
   * share a sectionType but have different counts; the callers for files ignore it.
   */
  #count(sectionType: string, count: (row: Model) => number): void {
    this.#store.each((row) => {
      if (row.get("sectionType") === sectionType) row.set("count", count(row));
    });
  }

  onSectionSelect(row: Model): void {
    if (!this.getView().__isCurrent) return; // a second tap must not open a second screen
    // The sectionType is both the name of the screen and the source of its flags. For
    // "imageitems", showImages is true and showDocuments false; for "lineitems" both are false,
    // and detailId is the section's layout id.
    const view = String(row.get("sectionType"));
    this.getView().changeView({
      view,
      options: {
        detailId: row.get("Id"),
        showImages: view === "imageitems",
        showDocuments: view === "documentitems",
        allowAttachmentDelete: false,
      },
    });
  }
}

const ICONS: Record<string, string> = { documentitems: "icon-file", imageitems: "icon-image" };

function drawSection({ name, count, sectionType }: Row): TemplateResult {
  // Line sections have no entry in ICONS and get the icon for lines.
  const icon = ICONS[String(sectionType)] ?? "icon-lines";
  return html`<span class="x-sign ${icon}" aria-hidden="true"></span>
    <div class="x-row-name">${name} (${count})</div>`;
}

const homeview = "com.tarvonel.client.dpxdelivery.ui.phone.homeview";
define(`${homeview}.DeliverySectionsModel`, undefined, DeliverySectionsModel);
define(`${homeview}.DeliverySections`, "dpx.delivery.sections", DeliverySections);
