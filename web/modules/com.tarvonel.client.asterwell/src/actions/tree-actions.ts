import { confirm } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import type { IBTree } from "../ui/ibtree/ib-tree.ts";
import type { IBNode } from "../ui/ibtree/node.ts";
import { placeForLocation } from "../ui/ibtree/places.ts";
import { ObjectSearch } from "../ui/objectsearch/object-search.ts";
import { ActionProvider } from "./action-provider.ts";

/** What changes the tree itself. */
export function treeActions(tree: IBTree): ActionProvider[] {
  const { changes, meta } = tree;
  const isKind =
    (...kinds: string[]) =>
    ({ nodeType }: IBNode) =>
      kinds.includes(nodeType);
  return [
    new ActionProvider({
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
    new ActionProvider({
      name: translate("GRLENS001_TAG100"),
      fits: isKind("IB"),
      run: async (node) => {
        const choices = { cascade: translate("GRLENS001_TAG138") };
        const answer = await confirm({ message: translate("GRLENS001_TAG125"), choices });
        if (answer) await changes.clone(node, answer.cascade);
      },
    }),
    new ActionProvider({
      name: translate("GRLENS001_TAG033"),
      fits: (node) => placeForLocation(tree.pathOf(node)) !== undefined,
      run: (node) => {
        const place = placeForLocation(tree.pathOf(node));
        return place && changes.addPlace("LOCATION", place);
      },
    }),
    new ActionProvider({
      name: translate("GRLENS001_TAG101"),
      fits: (node) => node.nodeType !== "ACCOUNT" && isUnknownToOrg(node),
      run: async (node) => {
        const message = translate("DELETE_CONFIRM_MESSAGE", translate("GRLENS001_TAG125"));
        if (await confirm({ message })) await changes.delete(node);
      },
    }),
  ];
}

function isUnknownToOrg({ id, children }: IBNode): boolean {
  return isLocalId(id) && children.every(isUnknownToOrg);
}
