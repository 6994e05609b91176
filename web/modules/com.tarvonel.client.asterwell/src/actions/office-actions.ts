/*
 * Turns the office's configured actions into providers, each made of a name, a test for the nodes
 * it fits and a function to run. officeActions drops the hidden ones, joins the others with their
 * address or field map, and hands them to opening or updating. The providers hold on to the tree
 * passed in, so they have to be built again for another tree.
 */
import type {
  ConfiguredAction,
  CustomUrl,
  FieldUpdateMap,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { confirm } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import type { Root as Metamodel } from "../metamodel/root.ts";
import type { IBTree } from "../ui/ibtree/ib-tree.ts";
import type { IBNode } from "../ui/ibtree/node.ts";
import { saving } from "../ui/saving.ts";
import { application } from "../ui/screen.ts";
import { type ActionProvider, CustomActionProvider } from "./action-provider.ts";
import { openAddress } from "./open-address.ts";

/** What the office has set up: values to put into records, and addresses to open. */
export function officeActions({ actions = [], mappings, customUrls }: Metamodel, tree: IBTree): ActionProvider[] {
  return actions
    .filter(({ isHidden }) => isHidden !== true)
    .map((configured) => {
      const isMeant = ({ name }: { name: string }) => name === configured.action;
      // All other types go to updating, where a type besides "fieldupdate" fits no node: such an
      // action is built but applies nowhere.
      if (configured.actionType === "customurl") return opening(configured, tree, customUrls?.find(isMeant));
      return updating(configured, tree, mappings?.find(isMeant));
    });
}

function updating({ name, actionType }: ConfiguredAction, tree: IBTree, map?: FieldUpdateMap): ActionProvider {
  return new CustomActionProvider({
    name,
    fits: ({ nodeType }) => actionType === "fieldupdate" && map?.targetObjectName === objectOf(nodeType),
    run: async ({ id }) => {
      const choices = { cascade: translateWords("Apply to child nodes") };
      const answer = await confirm({ message: translate("GRLENS001_TAG125"), choices });
      if (!answer) return;
      // The assertion relies on fits having matched the map's target object before; run doesn't
      // check it again.
      const question = { targetIds: [id], mapName: map!.name, cascade: answer.cascade };
      await saving(ask("ASTERWELL.APPLY_FIELD_UPDATE", question), (isWhole) => {
        if (!isWhole) application().showQuickMessage("error", "Only the office can change some of these fields.");
        return tree.readAnew();
      });
    },
  });
}

/** An address tells of the chosen record, or of the place or customer where a chosen machine is. */
function opening({ name }: ConfiguredAction, tree: IBTree, address?: CustomUrl): ActionProvider {
  const sourceFor = (node: IBNode) => {
    // For a machine, the candidates are the nodes on its path; otherwise just the node itself. A
    // chosen location therefore doesn't reach an address meant for the customer above it.
    const known = node.nodeType === "IB" ? tree.pathOf(node) : [node];
    return known.find(({ nodeType }) => objectOf(nodeType) === address?.sourceObjectName);
  };
  return new CustomActionProvider({
    name,
    fits: (node) => sourceFor(node) !== undefined,
    run: (node) => {
      // Looked up again for the node that run receives, since nothing is kept from fits.
      const source = sourceFor(node);
      return source && openAddress(address!, source.id);
    },
  });
}
