import { KLOR } from "#lib/utils";
import { confirm } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { IBTree } from "../ui/ibtree/ib-tree.ts";
import type { IBNode } from "../ui/ibtree/node.ts";
import { placeForLocation } from "../ui/ibtree/places.ts";
import { ObjectSearch } from "../ui/objectsearch/object-search.ts";
import { application } from "../ui/screen.ts";
import { ActionProvider, type ActionSettings } from "./action-provider.ts";

const isKind =
  (...kinds: string[]) =>
  ({ nodeType }: IBNode) =>
    kinds.includes(nodeType);

/** The actions that change the tree itself, by class name. Other modules extend these classes. */
const ACTIONS: Record<string, (tree: IBTree) => ActionSettings> = {
  AddNew: ({ changes, meta }) => ({
    name: translate("GRLENS001_TAG032"),
    fits: isKind("IB", "LOCATION", "SUBLOCATION"),
    run: async (node) => {
      const products = await new ObjectSearch({
        objectName: "Product2",
        mvcEvent: "FIND_PRODUCTS",
        columns: meta.productDisplayFields,
        searchColumns: meta.productSearchFields,
        createHandler: () => void changes.addMachines([{ Name: "New Installed Product" }], node),
      }).find();
      if (products.length > 0) await changes.addMachines(products, node);
    },
  }),
  CloneInstalledProduct: ({ changes }) => ({
    name: translate("GRLENS001_TAG100"),
    fits: isKind("IB"),
    run: async (node) => {
      const choices = { cascade: translate("GRLENS001_TAG138") };
      const answer = await confirm({ message: translate("GRLENS001_TAG125"), choices });
      if (answer) await changes.clone(node, answer.cascade);
    },
  }),
  AddNewLocation: (tree) => ({
    name: translate("GRLENS001_TAG033"),
    fits: (node) => placeForLocation(tree.pathOf(node)) !== undefined,
    run: (node) => {
      const place = placeForLocation(tree.pathOf(node));
      return place && tree.changes.addPlace("LOCATION", place);
    },
  }),
  DeleteNew: ({ changes }) => ({
    name: translate("GRLENS001_TAG101"),
    fits: (node) => node.nodeType !== "ACCOUNT" && isUnknownToOrg(node),
    run: async (node) => {
      const message = translate("DELETE_CONFIRM_MESSAGE", translate("GRLENS001_TAG125"));
      if (await confirm({ message })) await changes.delete(node);
    },
  }),
};

export function treeActions(tree: IBTree): ActionProvider[] {
  return Object.values(ACTIONS).map((settingsFor) => new ActionProvider(settingsFor(tree)));
}

function isUnknownToOrg({ id, children }: IBNode): boolean {
  return isLocalId(id) && children.every(isUnknownToOrg);
}

// other modules create these by name, once the tree exists
for (const [name, settingsFor] of Object.entries(ACTIONS)) {
  class TreeAction extends ActionProvider {
    constructor() {
      super(settingsFor(application().getRootContainer().home.tree));
    }
  }
  KLOR.Package("com.tarvonel.client.asterwell.actions").Class(name, TreeAction);
}
