/*
 * Turns the actions configured by the office into providers that either open an address or apply a
 * field map to records. customActions joins each visible action with its map and address, and
 * isValid then judges it by the first node of the context. For an address, the data runs from
 * #sourceFor through getRecord and getCustomURL to #open. For a field map, #update asks first, has
 * the change stored and then reads the screen anew.
 */
import { KLOR } from "#lib/utils";
import type {
  ConfiguredAction,
  CustomUrl,
  FieldUpdateMap,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { objectOf, type StoredRecord } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { confirm } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { officeMistake } from "#toolkit/core/office-mistakes";
import type { Button } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../metamodel/root.ts";
import type { IBNode } from "../ui/ibtree/node.ts";
import { saving } from "../ui/saving.ts";
import { application } from "../ui/screen.ts";
import { ActionProvider } from "./action-provider.ts";
import type { Actions } from "./actions.ts";
import { addressOf, openAddress } from "./open-address.ts";

/** An action configured by the office, with its field map or its address. */
interface CustomAction extends ConfiguredAction {
  mapping?: FieldUpdateMap;
  customUrls?: CustomUrl;
}

/** Writes the office's values into the chosen record, or opens an address with values from the record. */
export class CustomActionProvider extends ActionProvider {
  /**
   * With declare, the class narrows the type without creating a field of its own, which could
   * otherwise overwrite what the base constructor has stored.
   */
  declare protected readonly _meta: CustomAction;

  override isValid(): boolean {
    const { actionType, mapping } = this._meta;
    // Finding a source record is enough here. An empty address is noticed later, in #open, which
    // then shows a message.
    if (actionType === "customurl") return this.#sourceFor(this._meta) !== undefined;
    const [node] = this._context;
    return actionType === "fieldupdate" && node !== undefined && mapping?.targetObjectName === objectOf(node.nodeType);
  }

  override async act(_source: Button, parent: Actions): Promise<void> {
    if (this._meta.actionType === "customurl") await this.#open(await this.getCustomURL());
    else await this.#update(parent);
  }

  async #open(address: string): Promise<void> {
    if (address) await openAddress(address);
    else application().showQuickMessage("error", officeMistake("part", this.getName()));
  }

  async #update(parent: Actions): Promise<void> {
    const choices = { cascade: translateWords("Apply to child nodes") };
    const answer = await confirm({ message: translate("GRLENS001_TAG125"), choices });
    if (!answer) return;
    const question = {
      targetIds: this._getTargetRecordIds(parent),
      mapName: this._meta.action,
      cascade: answer.cascade,
    };
    await saving(ask("ASTERWELL.APPLY_FIELD_UPDATE", question), async (isWhole) => {
      // the other fields have been stored
      if (!isWhole) application().showQuickMessage("error", "Only the office can change some of these fields.");
      // This also runs after a partial update, because the fields that were stored have changed
      // what the tree and the open record should show.
      const area = parent.getContentArea();
      await area.tree.readAnew();
      await area.refreshRecord();
    });
  }

  /** The address with its parameters filled in from the record. */
  async getCustomURL(action: CustomAction = this._meta): Promise<string> {
    return action.customUrls ? addressOf(action.customUrls, await this.getRecord(action)) : "";
  }

  /**
   * Without a matching source, this gives undefined and asks nothing on the bus; addressOf then
   * fills the parameters from an empty record.
   */
  async getRecord(action: CustomAction = this._meta): Promise<StoredRecord | undefined> {
    const source = this.#sourceFor(action);
    return source && ask("ASTERWELL.GET_PAGEDATA", { objectName: objectOf(source.nodeType), id: source.id });
  }

  /**
   * The record whose values go into the address: the chosen one or, for a machine, any record above it that the address is
   * meant for.
   */
  #sourceFor({ customUrls }: CustomAction): IBNode | undefined {
    const [node] = this._context;
    const isMachine = node?.nodeType === "IB";
    // With nothing chosen, the flattened list is empty, so find gives undefined and isValid turns
    // false instead of failing.
    const known = isMachine ? application().getRootContainer().home.tree.pathOf(node) : [node ?? []].flat();
    return known.find(({ nodeType }) => objectOf(nodeType) === customUrls?.sourceObjectName);
  }
}

export function customActions({ actions = [], mappings, customUrls }: Metamodel): CustomActionProvider[] {
  return actions
    .filter(({ isHidden }) => isHidden !== true)
    .map((configured) => {
      // The link is the configured action value, not the action's own name. If several maps or
      // addresses carry that name, the first one counts; if none does, the member stays undefined.
      const isMeant = ({ name }: { name: string }) => name === configured.action;
      const meta = { ...configured, mapping: mappings?.find(isMeant), customUrls: customUrls?.find(isMeant) };
      return CustomActionProvider.create(meta);
    });
}

KLOR.Package("com.tarvonel.client.asterwell.actions").Class("CustomActionProvider", CustomActionProvider);
