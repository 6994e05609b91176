import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { type BoxPanelOptions, KLORHorizPanel, KLORIconButton, KLORLabel } from "#toolkit/shared/controls";
import type { Defaults } from "#toolkit/toolkit";
import { addressOf } from "./address.ts";
import type { Place } from "./requests.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.locationbox": typeof DeliveryLocationBox;
  }
}

export interface LocationBoxOptions extends BoxPanelOptions {
  /** Shows directions to a place. */
  geoHandler?: (place: Place) => void;
}

/** An address, with a button for directions. */
export class DeliveryLocationBox extends KLORHorizPanel<LocationBoxOptions> {
  static override readonly options: Defaults<DeliveryLocationBox> = {
    ...KLORHorizPanel.options,
    cls: "dpx-summary-address",
  };

  #place: Place = {};
  readonly #address = KLORLabel.create();
  readonly #map = KLORIconButton.create({
    iconCls: "icon-map",
    ariaLabel: translatePageWords("Map"),
    hidden: true,
    handler: () => this.handleLocationClick(this.settings.geoHandler),
  });

  protected override initialize(): void {
    super.initialize();
    this.add([this.#address, this.#map]);
  }

  handleLocationClick(geoHandler?: LocationBoxOptions["geoHandler"]): void {
    geoHandler?.(this.#place);
  }

  setValue(given?: Place | null): void {
    const place = given ?? {};
    this.#place = place;
    const address = addressOf(place);
    this.#address.setText(address || translatePage("TAG0063", "Not Entered"));
    this.#address.toggleCls("klor-empty-editor", !address);
    this.#map.setHidden(!address);
  }
}
