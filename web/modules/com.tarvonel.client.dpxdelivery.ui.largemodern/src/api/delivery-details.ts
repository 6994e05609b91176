/*
 * Builds a record's page as panels in a navigation container. applyModel adds the header's
 * sections, the lines, the attachments and the history, and the order of its calls is the order on
 * the page. Header panels carry the section's index in their item id, which is how addSLAClocks
 * finds them again later. Line, attachment and history sections are created by xtype and left out
 * where that type isn't known.
 */
import { escapeMarkup, KLOR, packageField, packageName } from "#lib/utils";
import type {
  DeliveryEngineImpl,
  DPXPageMetaModel,
  DPXPageSection,
} from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { SectionBuilderPlugin } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields/section-builder";
import { whenBack } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields/tap-guards";
import type { EditorHost, FieldGroup } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/hosts";
import type { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import { KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import {
  KLORNavContainer,
  type NavContainerOptions,
} from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import {
  type Accessors,
  type Component,
  create,
  type Defaults,
  define,
  type Item,
  type ItemSettings,
  isKnown,
} from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.sections": typeof DeliveryDetails;
    "dpx.delivery.spacesection": typeof SpaceSection;
  }
}

interface Contents {
  /** The page to show. Set last, since it needs the other settings. */
  model?: DPXPageMetaModel;
  readOnly?: boolean;
  deliveryEngine?: DeliveryEngineImpl;
  view?: TransactionView;
}

export interface DeliveryDetailsOptions extends NavContainerOptions, Contents {}

/** A section that reads its own data. */
type LoadedSection = Component & { updateOptions(options: object): void; ready(): unknown };

/**
 * Merges with the class below to declare accessors such as getView and getReadOnly for the
 * compiler; it adds no code at run time.
 */
export interface DeliveryDetails extends Accessors<Required<Contents>> {}

/** A whole page: the record's fields in sections, its lines, its files, and earlier work orders. */
export class DeliveryDetails extends KLORNavContainer implements EditorHost {
  /**
   * The base class's options come first so that those below win. readOnly starts as true, so a
   * page can be edited only if that is asked for.
   */
  static override readonly options: Defaults<DeliveryDetails> = {
    ...KLORNavContainer.options,
    flex: 1,
    plugins: [{ type: "dpx.delivery.sectionbuilder", id: "sectionBuilder" }],
    view: undefined,
    readOnly: true,
    deliveryEngine: undefined,
    model: undefined,
  };

  override initialize(): void {
    super.initialize();
    this.enableBubble("inputblur");
  }

  __getSectionBuilder(): SectionBuilderPlugin {
    // The plugin is found because the static options list it under this id. Options that replace
    // the plugins have to keep it.
    return this.getPlugin<SectionBuilderPlugin>("sectionBuilder")!;
  }

  /**
   * Gives undefined for an index without a panel, such as that of a clock section on a device that
   * shows no clocks.
   */
  __getSection(index: number): KLORPanel | undefined {
    return this.down<KLORPanel>(`#section_${index}`);
  }

  /** Builds the page. Containers of other modules add to it. */
  applyModel(model: DPXPageMetaModel): DPXPageMetaModel {
    this.__applyHeaderModel(model);
    this.__applyDetailModel(model);
    this.__buildAttachmentSection(model);
    this.__buildHistorySection(model);
    // lets the technician scroll the last section's buttons away from the edge of the tablet
    if (!KLOR.getClient().isLaptop()) this.addPanel({ xtype: "dpx.delivery.spacesection" });
    return model;
  }

  protected __applyHeaderModel(model: DPXPageMetaModel): void {
    const header = model.getHeaderMetaModel();
    if (!header) return;
    // A header without a list of sections is built as a single section with index 0. An empty list
    // isn't replaced this way and gives no sections at all.
    const sections = (header.getChildNode("sections") as DPXPageSection[] | undefined) ?? [header];
    for (const [index, section] of sections.entries()) this.__getSectionBuilder().buildSection(section, index);
    // Clears flags that hold back taps: the summary card's onTextAreaTap, for one, does nothing
    // while __disabled is set.
    whenBack(this, this.getView(), (view) => {
      view.__disabled = false;
      view.__selected = false;
    });
  }

  /** Adds a section with its fields. A section for a clock has no fields, and is left out on devices that show no clocks. */
  addSectionContent(fieldSet: Item, section: FieldGroup, index: number): void {
    const isClock = isClockSection(section);
    // Later sections don't move up: if index 1 is left out, the panels are section_0 and
    // section_2. The index thus stays the place in the model, on which addSLAClocks relies.
    if (isClock && !KLOR.getClient().getApplicationParameter("enable-sla-clock")) return;
    // The title is escaped, so that one such as "Parts <new>" is shown as text and not read as
    // markup. A clock section starts without items, and addSLAClocks fills it.
    this.addPanel({
      xtype: "klor.panel",
      width: "100%",
      itemId: `section_${index}`,
      title: escapeMarkup(section.title ?? ""),
      items: isClock ? [] : [fieldSet],
    });
  }

  /** Puts a new clock into each section that is meant for one. */
  addSLAClocks(builder: { createSLAClockView(): Component | undefined }): void {
    // The model, the header or the list may be missing; the loop then has nothing to go through.
    const sections = this.getModel()?.getHeaderMetaModel()?.getChildNode("sections") as DPXPageSection[] | undefined;
    for (const [index, section] of sections?.entries() ?? []) {
      const panel = isClockSection(section) ? this.__getSection(index) : undefined;
      if (!panel) continue;
      // Takes away the clock of an earlier call, so repeated calls don't pile clocks up. If the
      // builder then gives no view, the section stays empty.
      panel.removeInnerAt(0);
      const clock = builder.createSLAClockView();
      if (clock) panel.add(clock);
    }
  }

  protected __applyDetailModel(model: DPXPageMetaModel): void {
    const sections = model.lineSections;
    // The device decides only the layout of the lines: a laptop gets up to 200 columns and scrolls
    // sideways, others get the full width.
    const isLaptop = KLOR.getClient().isLaptop();
    for (const section of sections) {
      this.#addIfKnown({
        xtype: "dpx.delivery.editlineitems",
        title: escapeMarkup(section.title),
        itemId: `Detail_${section.layoutId}`,
        detailId: section.layoutId,
        sectionModel: section,
        deliveryEngine: this.getDeliveryEngine(),
        readOnly: this.getReadOnly(),
        view: this.getView(),
        isDesktop: isLaptop,
        ...(isLaptop ? { maxCols: 200, scrollable: "horizontal" } : { width: "100%" }),
      });
    }
  }

  protected __buildAttachmentSection(model: DPXPageMetaModel): void {
    // Only an explicit false adds the files. Without a header the value is undefined, and the
    // sections are left out too.
    if (model.getHeaderMetaModel()?.getAttachmentsHidden() !== false) return;
    const options = { detailId: this.getView().getOption("KLOR_recordId"), allowAttachmentDelete: !this.getReadOnly() };
    // The same section type is added twice with opposite switches, documents above images. Files
    // can be deleted only where the page isn't read-only.
    this.#addLoaded("dpx.delivery.attachmentdocumentsection", { ...options, showDocuments: true, showImages: false });
    this.#addLoaded("dpx.delivery.attachmentdocumentsection", { ...options, showDocuments: false, showImages: true });
  }

  /** Below a read-only work order, adds earlier ones for the same machine and for the same customer. */
  protected __buildHistorySection(model: DPXPageMetaModel): void {
    const record = this.getView().getOption("KLOR_record") as { attributes?: { type?: string } } | undefined;
    // A missing record or type matches nothing, so such a page gets no history.
    const isWorkOrder = record?.attributes?.type === packageName("Service_Order__c");
    if (model.getProcessType() !== "VIEW RECORD" || !isWorkOrder) return;
    const { headerLayout } = model.getRawPageMetaData().page.header;
    // The two histories have separate switches. With both on, the product's stands above the
    // account's.
    if (packageField(headerLayout, "Show_Product_History__c")) {
      this.#addLoaded("dpx.delivery.producthistorysection", { record });
    }
    if (packageField(headerLayout, "Show_Account_History__c")) {
      this.#addLoaded("dpx.delivery.accounthistorysection", { record });
    }
  }

  #addLoaded(xtype: string, options: object): void {
    // Asked before create, so an unknown type is passed over instead of being created.
    if (!isKnown(xtype)) return;
    const section = create<LoadedSection>(xtype, { deliveryEngine: this.getDeliveryEngine(), halign: "full" });
    section.updateOptions(options);
    // Comes after updateOptions, so the section has its options when it starts. The result isn't
    // awaited, so the panel can be on the page before its data is there.
    section.ready();
    this.addPanel(section);
  }

  #addIfKnown(section: ItemSettings): void {
    if (isKnown(section.xtype!)) this.addPanel(section);
  }
}

function isClockSection(section: FieldGroup): boolean {
  const { sectionDetail } = section.getData() as { sectionDetail?: object };
  // A missing setting counts as no clock, so ordinary sections need no entry for it.
  return Boolean(packageField(sectionDetail, "Use_For_SLA_Clock__c"));
}

/** Room below the last section. */
export class SpaceSection extends KLORPanel {
  static override readonly options: Defaults<SpaceSection> = {
    ...KLORPanel.options,
    height: 35,
    cls: "dpx-delivery-space",
  };
}

const api = "com.tarvonel.client.dpxdelivery.ui.largemodern.api";
define(`${api}.DeliveryDetails`, "dpx.delivery.sections", DeliveryDetails);
define(`${api}.SpaceSection`, "dpx.delivery.spacesection", SpaceSection);
