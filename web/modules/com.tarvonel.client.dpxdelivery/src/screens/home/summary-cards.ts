import { KLOR } from "#lib/utils";
import type { Component } from "#toolkit/toolkit";
import type { DeliveryEngineImpl, DPXPageModel, ExtensionDefinition } from "../../engine.ts";

/** The options in a card's definition. */
interface CardOptions {
  /** Its place among the cards: the lowest comes first. */
  "button-sequence"?: number;
  /** The card's method that takes new data. */
  updater?: string;
  /** The card's title, or the title's tag in the dictionary. Only phones show it. */
  title?: string;
}

type Card = Component & Record<string, ((data: DPXPageModel) => void) | undefined>;

const LAST = 10000;

/** The cards that other modules add to the page of a record. One that fails is left out. */
export class SummaryCards {
  /** In the order in which the page shows them. */
  readonly shown: { card: Card; options: CardOptions }[];

  /** Each card is created with the settings, and with its own definition. */
  constructor(engine: DeliveryEngineImpl, settings: object) {
    const place = (extension: ExtensionDefinition) => Number(optionsOf(extension)["button-sequence"] ?? LAST);
    const extensions = engine.getExtensions("MOBILEVIEWSUMMARY").reverse();
    this.shown = extensions
      .sort((one, other) => place(one) - place(other))
      .flatMap((extension, position) => {
        const own = { ...settings, itemId: `extension-card-${position}`, extension };
        const card = attempt(() => KLOR.create<Card>(extension.config["class-name"], own));
        return card ? { card, options: optionsOf(extension) } : [];
      });
  }

  update(data: DPXPageModel): void {
    for (const { card, options } of this.shown) {
      const { updater } = options;
      if (updater) attempt(() => card[updater]?.(data));
    }
  }
}

function attempt<Result>(work: () => Result): Result | undefined {
  try {
    return work();
  } catch (error) {
    KLOR.getLoggingService().getLogger("DPX-DEL-ENGINE-IMPL").error(error);
    return undefined;
  }
}

function optionsOf({ config }: ExtensionDefinition): CardOptions {
  return config.options ?? {};
}
