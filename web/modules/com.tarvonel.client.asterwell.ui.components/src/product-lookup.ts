import { packageName } from "#lib/utils";
import type { NamedField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { KLORLookupField, type LookupOptions } from "#toolkit/shared/form/lookup-field";
import { lookUp } from "./look-up.ts";

interface ProductLookupOptions extends LookupOptions {
  meta: { productDisplayFields?: NamedField[]; productSearchFields?: NamedField[] };
  /** Hears of each choice; the first argument is always empty. */
  onValueSelected?(text: "", name: string, id: string): void;
}

/** A product of the org, by its name. A tap finds others, also such as the device doesn't hold. */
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
