import { KLOR } from "#lib/utils";
import type {
  DeliveryEngineImpl,
  DPXPageModel,
  ExtensionDefinition,
} from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { Component } from "#toolkit/toolkit";

/** What a card's definition says of it. */
interface CardOptions {
  /** The lowest stands on top. */
  "button-sequence"?: number;
  /** The card's method that takes new data. */
  updater?: string;
}

type Card = Component & Record<string, ((data: DPXPageModel) => void) | undefined>;

const LAST = 10000;

/** What other modules put above the page of a record. */
export class SummaryCards {
  readonly #cards: { card: Card; updater?: string }[];

  constructor(delivery: DeliveryEngineImpl) {
    const place = (extension: ExtensionDefinition) => Number(optionsOf(extension)["button-sequence"] ?? LAST);
    const extensions = delivery.getExtensions("MOBILEVIEWSUMMARY").reverse();
    this.#cards = extensions
      .sort((one, other) => place(one) - place(other))
      .map((extension, position) => {
        const settings = { delivery, itemId: `extension-card-${position}`, extension };
        const card = KLOR.create<Card>(extension.config["class-name"], settings);
        return { card, updater: optionsOf(extension).updater };
      });
  }

  /** From top to bottom. */
  get components(): Component[] {
    return this.#cards.map(({ card }) => card);
  }

  update(data: DPXPageModel): void {
    for (const { card, updater } of this.#cards) if (updater) card[updater]?.(data);
  }
}

function optionsOf({ config }: ExtensionDefinition): CardOptions {
  return config.options ?? {};
}
