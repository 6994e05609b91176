import type { Event } from "#lib/api";
import { escapeMarkup, KLOR } from "#lib/utils";
import type { Navigation, ViewSettings } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type {
  ChosenRecord,
  DPXPageDetail,
  DPXPageMetaModel,
  DPXPageModel,
  Pair,
} from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { EditPage } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/edit";
import type { LineSection } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import type { KLORNavContainer } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import { translatePage } from "#toolkit/core/texts";
import { define, type Item } from "#toolkit/toolkit";

/** Edits a record in sections, with a list of the sections beside them. Pages for other kinds of work extend this class. */
export class EditView<Settings extends ViewSettings = ViewSettings> extends EditPage<Settings> {
  __deliverySections!: KLORNavContainer;

  // Overridden by other pages

  protected _getLeftButtonText(): string {
    return translatePage("TAG0034", "Cancel");
  }

  /** A read-only page, whose record is being edited on another page, has no such button. */
  getRightButton(): Item | undefined {
    if (this.pageModel.isDisplayOnly) return undefined;
    return {
      xtype: "klor.button",
      itemId: "saveButton",
      cls: "x-main-button",
      text: translatePage("TAG0078", "Save"),
      handler: () => this.save(),
    };
  }

  /** The cancel button. In a line's process, it is a back button to the record's page instead. */
  getLeftButton(): Item {
    const parent = this.deliveryEngine.getNavigationStack().at(-1)?.dpxProcessTitle;
    return {
      xtype: "klor.button",
      itemId: "cancelButton",
      text: parent ? escapeMarkup(parent) : this._getLeftButtonText(),
      iconCls: parent ? "icon-chevron-left klor-back-button" : undefined,
      handler: () => void this.cancel(),
    };
  }

  protected __getTitleBar(): Navigation {
    return {
      windowTitle: escapeMarkup(this.pageModel.getRawPageMetaData().processTitle ?? ""),
      subTitle: "",
      backText: null,
      leftHeader: this.getLeftButton(),
      rightHeader: this.getRightButton(),
      hideBackButton: true,
    };
  }

  override onDataUpdated(event: Event<DPXPageModel>): void {
    super.onDataUpdated(event);
    this.setViewInfo({ subTitle: escapeMarkup(this.__recordName) });
  }

  createSectionContainer(page: DPXPageMetaModel): void {
    const isLaptop = String(KLOR.getClient().getApplicationParameter("client-type")).toLowerCase() === "laptop";
    this.__deliverySections = this.add<KLORNavContainer>({
      xtype: "dpx.delivery.sections",
      itemId: "deliverySections",
      flex: 1,
      contentScrollable: isLaptop ? "both" : "vertical",
      readOnly: page.isDisplayOnly,
      view: this,
      deliveryEngine: this.deliveryEngine,
      model: page,
    });
    const header = page.getHeaderMetaModel();
    // a second save on the same page would create the record or its lines again
    const makesRecords = page.makesRecord || page.getProcessType() === "SOURCE TO TARGET CHILD";
    const canSaveQuickly = !page.isDisplayOnly && !header.hideQuickSave && !makesRecords;
    const items = [
      ...this.__createActions(page),
      { xtype: "klor.spacer" },
      ...(canSaveQuickly ? [this.#quickSave()] : []),
    ];
    const toolbar = { xtype: "klor.toolbar", docked: "top", cls: "dpx-edit-toolbar", items } as const;
    if (items.length > 1) this.__deliverySections.getContentPanel().add(toolbar);
  }

  #quickSave(): Item {
    return {
      xtype: "klor.button",
      itemId: "quickSaveButton",
      iconCls: "icon-save",
      text: translatePage("TAG050", "Quick Save"),
      handler: () => this.quickSave(),
    };
  }

  /** If the section has a lookup for it, several lines are added at once. */
  override addNew(section: LineSection, sectionModel: DPXPageDetail): void {
    const { multiAddSearchField } = sectionModel;
    if (!multiAddSearchField) return void super.addNew(section, sectionModel);
    if (this.__selected) return;
    this.__selected = true;
    this.showViewInDialog({
      view: "multilookup",
      options: {
        currentLookupField: sectionModel.getFieldInfo(multiAddSearchField),
        addSingleLineHandlerCallback: () => void sectionModel.addNew(section),
        addMultpleNewHandlerCallback: (selection: Pair[], records: ChosenRecord[]) =>
          void sectionModel.addMultipleNew(section, selection, records),
      },
    });
  }

  override errorCorrectionhandler(section: LineSection): void {
    this.__deliverySections.scrollToItem(section);
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.editview.EditView", "dpx.delivery.editview", EditView);
