import { packageName } from "#lib/utils";
import type { NamedField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { KLORLookupField, type LookupOptions } from "#toolkit/shared/form/lookup-field";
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
  declare readonly settings: ProductLookupOptions;
  #id = "";

  protected override initialize(): void {
    super.initialize();
    this.on("ontap", () => void this.#choose());
  }

  getIdValue(): string {
    return this.#id;
  }

  setIdValue(id: string): void {
    this.#id = id;
  }

  async #choose(): Promise<void> {
    const { meta, onValueSelected } = this.settings;
    const product = await lookUp({
      title: translate("GRLENS001_TAG066"),
      objectName: "Product2",
      columns: meta.productDisplayFields ?? [{ name: "Name" }, { name: packageName("Replacement_Available__c") }],
      searchColumns: meta.productSearchFields,
      find: (question) => ask("UICOMPONENTS.GET_LOOKUP_DATA", question),
    });
    if (!product) return;
    const [name, id] = [String(product["Name"] ?? ""), String(product["Id"])];
    this.setValue(name);
    this.setIdValue(id);
    onValueSelected?.("", name, id);
  }
}
