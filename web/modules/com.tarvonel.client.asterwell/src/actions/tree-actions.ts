/*
 * Defines the actions that add, clone and delete tree nodes as settings, and registers a class for
 * each under the package name. In the settings, fits decides which nodes an action applies to, and
 * run carries it out through the area that holds the tree. The loop has to register the classes
 * before treeActions creates them by name; going through that registry lets a replaced class take
 * effect.
 */
import { KLOR } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { confirm } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { ADDED_BY_OFFICE, tellOfOffice } from "../ui/ibtree/changes.ts";
import type { IBNode } from "../ui/ibtree/node.ts";
import { placeForLocation } from "../ui/ibtree/places.ts";
import { ObjectSearch } from "../ui/objectsearch/object-search.ts";
import { saving } from "../ui/saving.ts";
import { application } from "../ui/screen.ts";
import { ActionProvider, type ActionSettings } from "./action-provider.ts";

const isKind =
  (...kinds: string[]) =>
  ({ nodeType }: IBNode) =>
    kinds.includes(nodeType);

const PACKAGE = "com.tarvonel.client.asterwell.actions";

/** The actions that change the tree itself, by class name. Other modules extend these classes, or replace them. */
const ACTIONS: Record<string, () => ActionSettings> = {
  AddNew: () => ({
    name: translate("GRLENS001_TAG032"),
    fits: isKind("IB", "LOCATION", "SUBLOCATION"),
    run: async (node, area) => {
      const products = await ObjectSearch.create({
        objectName: "Product2",
        mvcEvent: "FIND_PRODUCTS",
        columns: area.meta.productDisplayFields,
        searchColumns: area.meta.productSearchFields,
        // Serves when no product suits: it adds a single machine under a general name instead of a
        // product that was found.
        createHandler: () => void area.addToTree([{ Name: "New Installed Product" }], node, "IB"),
      }).find();
      // Several products are added in one call, and an empty result leaves the tree as it was.
      if (products.length > 0) await area.addToTree(products, node, "IB");
    },
  }),
  CloneInstalledProduct: () => ({
    name: translate("GRLENS001_TAG100"),
    fits: isKind("IB"),
    run: async (node, area) => {
      const choices = { cascade: translate("GRLENS001_TAG138") };
      const answer = await confirm({ message: translate("GRLENS001_TAG125"), choices });
      if (!answer) return;
      const { cascade } = answer;
      const question = { objectName: objectOf("IB"), targetId: node.id, cascade };
      // Without a copy in the answer there is nothing to insert, so a message about the office
      // takes its place.
      await saving(ask("ASTERWELL.CLONE_RECORD", question), (copy) => {
        return copy ? area.addClonedToTree(copy, node, "IB", cascade) : tellOfOffice(node.text, ADDED_BY_OFFICE);
      });
    },
  }),
  AddNewLocation: () => ({
    name: translate("GRLENS001_TAG033"),
    fits: (node) => placeFor(node) !== undefined,
    // The parent is the place found on the node's path, which need not be the chosen node. The
    // assertion relies on fits having found one.
    run: (node, area) => area.addToTree([], placeFor(node)!, "LOCATION"),
  }),
  DeleteNew: () => ({
    name: translate("GRLENS001_TAG101"),
    // The customer is ruled out first, so it can't be deleted here even if its id is local.
    fits: (node) => node.nodeType !== "ACCOUNT" && isUnknownToOrg(node),
    run: async (node, area) => {
      const message = translate("DELETE_CONFIRM_MESSAGE", translate("GRLENS001_TAG125"));
      if (await confirm({ message })) await area.deleteFromTree(node);
    },
  }),
};

for (const [name, settings] of Object.entries(ACTIONS)) {
  class TreeAction extends ActionProvider {
    /**
     * The settings are built for each instance, so translate runs when the action is created and
     * not while the module loads.
     */
    constructor() {
      super(settings());
    }
  }
  KLOR.Package(PACKAGE).Class(name, TreeAction);
}

export function treeActions(): ActionProvider[] {
  return Object.keys(ACTIONS).map((name) => KLOR.create<ActionProvider>(`${PACKAGE}.${name}`));
}

function placeFor(node: IBNode): IBNode | undefined {
  return placeForLocation(application().getRootContainer().home.tree.pathOf(node));
}

/** Nodes of other modules may lack both members. */
function isUnknownToOrg({ id = "", children = [] }: IBNode): boolean {
  // The whole branch has to be local: a new location that holds one machine with an org id gives
  // false, so deleting doesn't fit it. For a node without children its own id decides, because
  // every is true for an empty list.
  return isLocalId(id) && children.every(isUnknownToOrg);
}
