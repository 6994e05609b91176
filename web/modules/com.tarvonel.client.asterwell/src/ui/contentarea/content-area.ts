/*
 * Joins the tree with the pages about the chosen record. A selection in the tree first decides
 * whether the technical details are offered, and is then passed on as this container's own event.
 * The details page is the only part that comes and goes; the record page stays in the tab panel
 * throughout.
 */
import { isTrue } from "#lib/utils";
import { delegate } from "#lib/utils/delegate";
import type { NodeType } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { Container, type Defaults, define } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import { IBTree } from "../ibtree/ib-tree.ts";
import type { IBNode } from "../ibtree/node.ts";
import { RecordPage } from "../record/record.ts";
import { RecordDetails } from "../recordDetails/record-details.ts";
import { RecordInformation } from "../recordInformation/record-information.ts";
import { application, type ScreenOptions } from "../screen.ts";

/** The tree's methods that other modules also call here. */
type Offered = "addToTree" | "addClonedToTree" | "deleteFromTree" | "selectTreeNode" | "refreshContent";

/**
 * Merges with the class below, so that TypeScript knows the methods which delegate adds at the end
 * of the file. A further method has to be named in Offered and in that call.
 */
export interface ContentArea extends Pick<IBTree, Offered> {}
/** The tree, and beside it the page of the chosen record. Fires "node_selected" (node) as the tree does. */
export class ContentArea extends Container<ScreenOptions> {
  static override readonly options: Defaults<ContentArea> = {
    ...Container.options,
    cls: "explorer-content",
    layout: "hbox",
  };

  readonly meta!: Metamodel;
  readonly tree = IBTree.create({ meta: this.__settings.meta });
  readonly #information = RecordInformation.create();
  /**
   * Field initialisers run from top to bottom, so the tree and the information panel must stay
   * above this one, which is handed both.
   */
  readonly #record = RecordPage.create({
    meta: this.__settings.meta,
    tree: this.tree,
    parentPanelContext: this.#information,
  });
  #details?: RecordDetails;

  override initialize(): void {
    super.initialize();
    this.#record.on("entitled", (kind?: NodeType) => this.#information.showKind(kind));
    this.#information.tabPanel.add(this.#record);
    this.#information.tabPanel.setActiveItem(this.#record);
    this.add([this.tree, this.#information]);
    this.tree.on("node_selected", (node: IBNode) => {
      this.#showDetails(node);
      this.fire("node_selected", node);
    });
    this.tree.on("reset", () => this.#showDetails());
    // The setting for technical attributes may have changed with the model, so the decision is
    // made again for the node that is still selected.
    this.meta.bind("MODEL.UPDATE", () => this.#showDetails(this.tree.getSelectedNode()));
  }

  async refreshRecord(): Promise<void> {
    return this.#record.refreshData();
  }

  /**
   * Technical attributes are only offered for machines, if the office wants them, and inside the application, since only its
   * sync downloads them.
   */
  #showDetails(node?: IBNode): void {
    const isOffered = isTrue(this.meta.isTechnicalAttributesEnabled) && application().isAppEmbedded();
    const isWanted = node?.nodeType === "IB" && isOffered;
    if (!isWanted) {
      this.#details?.destroy();
      // Forgetting the destroyed page lets the next machine get a new one. From one machine
      // straight to another, the existing page is kept and only shows other data.
      this.#details = undefined;
      return;
    }
    this.#details ??= this.#information.tabPanel.add<RecordDetails>(RecordDetails.create());
    void this.#details.showMachine(node);
  }
}

delegate<ContentArea, IBTree>(
  ContentArea,
  ["addToTree", "addClonedToTree", "deleteFromTree", "selectTreeNode", "refreshContent"],
  ({ tree }) => tree,
);
define("com.tarvonel.client.asterwell.contentarea.ContentArea", "asterwell.contentarea", ContentArea);
