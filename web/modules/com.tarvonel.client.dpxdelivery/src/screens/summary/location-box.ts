/*
 * Shows an address and, beside it, a button that hands the place to `geoHandler`. `setValue` fills
 * the gaps in the place, keeps it for the button and shows the markup from `addressOf`. The button
 * appears only with an address, so a tap has a place to pass on.
 */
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

/** Without gaps, since handlers put an address for a map together from it. */
type StoredPlace = Required<Omit<Place, "name">>;

export interface LocationBoxOptions extends BoxPanelOptions {
  /** Shows directions to a place. */
  geoHandler?: (place: StoredPlace) => void;
}

/** An address, with a button for directions. */
export class DeliveryLocationBox extends KLORHorizPanel<LocationBoxOptions> {
  static override readonly options: Defaults<DeliveryLocationBox> = {
    ...KLORHorizPanel.options,
    cls: "dpx-summary-address",
  };

  /**
   * Never undefined, so a click before the first `setValue` would still pass on a complete place.
   */
  #place: StoredPlace = whole({});
  readonly #address = KLORLabel.create();
  readonly #map = KLORIconButton.create({
    iconCls: "icon-map",
    ariaLabel: translatePageWords("Map"),
    hidden: true,
    handler: () => this.handleLocationClick(this.__settings.geoHandler),
  });

  override initialize(): void {
    super.initialize();
    this.add([this.#address, this.#map]);
  }

  handleLocationClick(geoHandler?: LocationBoxOptions["geoHandler"]): void {
    geoHandler?.(this.#place);
  }

  setValue(given?: Place | null): void {
    this.#place = whole(given ?? {});
    const address = addressOf(this.#place);
    this.#address.setText(address || translatePage("TAG0063", "Not Entered"));
    this.#address.toggleCls("klor-empty-editor", !address);
    // Coordinates alone don't bring up the button: a place with the latitude "54.3" but no street,
    // city, state or zip code counts as not entered.
    this.#map.setHidden(!address);
  }
}

/**
 * `||` also replaces empty strings, which the card sends for empty fields. A place with the street
 * "Hafen 1" and the latitude "" gets the latitude "0" and "" for its missing texts.
 */
function whole({ street, city, state, zipcode, country, latitude, longitude }: Place): StoredPlace {
  return {
    street: street || "",
    city: city || "",
    state: state || "",
    zipcode: zipcode || "",
    country: country || "",
    latitude: latitude || "0",
    longitude: longitude || "0",
  };
}
