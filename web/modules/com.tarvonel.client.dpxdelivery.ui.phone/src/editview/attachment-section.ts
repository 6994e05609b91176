/*
 * Shows how many documents and images a page's record has, in the title of a panel and on two
 * buttons that open the matching files. Events from the attachment service, the sync manager and
 * the engine each start a new count. All numbers are drawn by #show, so the title and the buttons
 * agree.
 */
import { KLOR } from "#lib/utils";
import { syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens";
import { countFiles } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/files";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { type AccordionOptions, KLORAccordionPanel, type KLORButton } from "#toolkit/shared/controls";
import { define, type Item } from "#toolkit/toolkit";

interface Settings extends AccordionOptions {
  view: TransactionView;
  /** Whether the page is read-only. */
  readOnly?: boolean;
}

/** The numbers of a record's documents and images, with buttons that open them. */
class AttachmentSection extends KLORAccordionPanel {
  declare readonly __settings: Settings;
  /** A counter, so that only the latest result is shown. */
  #counts = 0;

  protected override __construct(): void {
    super.__construct();
    this.add([this.#wayTo("documentitems"), this.#wayTo("imageitems")]);
    // The buttons have to be added first, because #show looks them up by their item IDs.
    this.#show(0, 0);
    const { view } = this.__settings;
    // No count is started here, so the zeros stay until one of the three events below arrives.
    const count = () => void this.updateAttachmentCount();
    const files = KLOR.getClient().getServiceInstance("com.tarvonel.client.attachmentnotifications");
    view.bind(files, "ATTACHMENTS_CHANGED", count);
    view.bind(syncManager(), "SYNC_ATTACHMENTS_COMPLETED", count);
    view.bind(view.deliveryEngine.getEventBus(), "DATA_LOADED", count);
  }

  async updateAttachmentCount(): Promise<void> {
    const count = ++this.#counts;
    const { deliveryEngine } = this.__settings.view;
    const { documents, images } = await countFiles(deliveryEngine, deliveryEngine.fileOwnerId);
    // If a sync starts count 2 while count 1 is still running, and count 1 finishes last, 1 no
    // longer equals #counts and its result is dropped. The panel may also have been destroyed
    // during the wait.
    if (count === this.#counts && !this.isDestroyed) this.#show(documents, images);
  }

  #show(documents: number, images: number): void {
    this.setTitle(`${translatePage("TAG0033", "Attachments")} (${documents + images})`);
    this.down<KLORButton>("#documentitems")!.setText(`${translatePageWords("Attached Documents")} (${documents})`);
    this.down<KLORButton>("#imageitems")!.setText(`${translatePageWords("Attached Images/Video")} (${images})`);
  }

  /**
   * The name is used as the view to open, as the item ID that #show looks for, and to choose
   * between images and documents, so these have to change together.
   */
  #wayTo(view: "documentitems" | "imageitems"): Item {
    // The owner's ID is read at the tap, not when the button is built, so a later change of it is
    // respected.
    const show = () =>
      this.__settings.view.changeView({
        view,
        options: {
          detailId: this.__settings.view.deliveryEngine.fileOwnerId,
          showImages: view === "imageitems",
          showDocuments: view === "documentitems",
          allowAttachmentDelete: !this.__settings.readOnly,
        },
      });
    return {
      xtype: "klor.button",
      itemId: view,
      cls: "dpx-leads-on",
      iconCls: "icon-chevron-right",
      iconAlign: "right",
      handler: show,
    };
  }
}

define(
  "com.tarvonel.client.dpxdelivery.ui.phone.editview.AttachmentSection",
  "dpx.delivery.editattachments",
  AttachmentSection,
);
