import { Event } from "#lib/api";
import { packageName } from "#lib/utils";
import type { NamedField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { ask, EventBus } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { KLORLookupField, type LookupOptions } from "#toolkit/shared/form/lookup-field";
import type { ProductQuestion } from "./get-lookup-data.ts";
import { lookUp } from "./look-up.ts";

interface ProductLookupOptions extends LookupOptions {
  meta: { productDisplayFields?: NamedField[]; productSearchFields?: NamedField[] };
  /** Called for each choice. The first argument is always empty. */
  onValueSelected?(text: "", name: string, id: string): void;
}

/**
 * A field for a product of the org, shown by name. A tap searches for products, including those that the device doesn't have.
 */
export class KLORLookup extends KLORLookupField {
  declare readonly __settings: ProductLookupOptions;
  #id = "";

  override initialize(): void {
    super.initialize();
    this.on("ontap", () => void this.#choose());
  }

  getIdValue(): string {
    return this.#id;
  }

  setIdValue(id: string): void {
    this.#id = id;
  }

  /** Searches for products, and then offers those found. */
  getLookupData(
    filter: string,
    displayFields?: ProductQuestion["displayFields"],
    searchFields?: ProductQuestion["searchFields"],
    productDesc?: ProductQuestion["productDesc"],
  ): void {
    const request = { context: this, filter, displayFields, searchFields, productDesc };
    EventBus.getInstance().triggerEvent(new Event("UICOMPONENTS.GET_LOOKUP_DATA", this, { request }));
  }

  onGetLookupDataComplete(products: Values[]): void {
    void this.#choose(products);
  }

  /** The technician can also search for others than the given products. */
  async #choose(products?: Values[]): Promise<void> {
    const { meta, onValueSelected } = this.__settings;
    const product = await lookUp({
      title: translate("GRLENS001_TAG066"),
      objectName: "Product2",
      columns: meta.productDisplayFields ?? [{ name: "Name" }, { name: packageName("Replacement_Available__c") }],
      searchColumns: meta.productSearchFields,
      find: async (question) => {
        return products && !question.text ? products : ask("UICOMPONENTS.GET_LOOKUP_DATA", question);
      },
    });
    if (!product) return;
    const [name, id] = [String(product["Name"] ?? ""), String(product["Id"])];
    this.setValue(name);
    this.setIdValue(id);
    onValueSelected?.("", name, id);
  }
}
