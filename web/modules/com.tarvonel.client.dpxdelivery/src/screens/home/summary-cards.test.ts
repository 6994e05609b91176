import { expect, it } from "vitest";
import "#lib/framework";
import { KLOR } from "#lib/utils";
import type { DeliveryEngineImpl, DPXPageModel } from "../../engine.ts";
import { SummaryCards } from "./summary-cards.ts";

it("keeps a record's page when the cards of other modules fail", () => {
  const drawn: string[] = [];
  const cards = KLOR.Package("test.cards");
  class Sound {
    draw(): void {
      drawn.push("sound");
    }
  }
  class Unmade {
    constructor() {
      throw new Error("not made");
    }
  }
  class Undrawn {
    draw(): void {
      throw new Error("not drawn");
    }
  }
  for (const card of [Sound, Unmade, Undrawn]) cards.Class(card.name, card);
  const options = { updater: "draw" };
  // Undrawn gets place 0 and Sound place 3, so Sound is updated only after Undrawn has thrown.
  const extensions = ["Undrawn", "Unmade", "Missing", "Sound"].map((name, at) => ({
    config: { "class-name": `test.cards.${name}`, options: { ...options, "button-sequence": at } },
  }));
  const engine = { getExtensions: () => extensions } as unknown as DeliveryEngineImpl;

  const shown = new SummaryCards(engine, {});
  shown.update({} as DPXPageModel);
  // Undrawn still counts, as it fails only when updated; Unmade and Missing never became cards.
  expect(shown.shown).toHaveLength(2);
  expect(drawn).toEqual(["sound"]);
});
