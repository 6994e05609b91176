/*
 * Stacks the date, the customer's name and the address of a visit. Place and time have separate
 * setters because they are loaded separately, so either can arrive first without touching the
 * other. The handler for directions is passed on to the address box.
 */
import { escapeMarkup } from "#lib/utils";
import { KLORLabel, KLORVertPanel } from "#toolkit/shared/controls";
import type { Defaults } from "#toolkit/toolkit";
import { DeliveryDateBox } from "./date-box.ts";
import { DeliveryLocationBox, type LocationBoxOptions } from "./location-box.ts";
import type { Place, VisitTime } from "./requests.ts";

declare module "#lib/utils" {
  interface Classes {
    "dpx.delivery.eventlocation": typeof DeliveryLocationEventBox;
  }
}

/** The time, the place and the customer of the visit. */
export class DeliveryLocationEventBox extends KLORVertPanel<LocationBoxOptions> {
  static override readonly options: Defaults<DeliveryLocationEventBox> = {
    ...KLORVertPanel.options,
    cls: "dpx-summary-place",
  };

  readonly #customer = KLORLabel.create({ cls: "dpx-summary-name" });
  readonly #date = DeliveryDateBox.create();
  /**
   * The handler is read once, when the box is created.
   */
  readonly #location = DeliveryLocationBox.create({ geoHandler: this.__settings.geoHandler });

  override initialize(): void {
    super.initialize();
    this.add([this.#date, this.#customer, this.#location]);
  }

  setLocation(place?: Place | null): void {
    // The label takes markup, so the name is escaped. Without a place, the name is empty and the
    // address box shows "Not Entered".
    this.#customer.setText(escapeMarkup(place?.name ?? ""));
    this.#location.setValue(place);
  }

  setEventTime(visit: VisitTime | false): void {
    this.#date.setValue(visit);
  }
}
