/*
 * Builds the radio buttons for deciding a refused change, and the alert for a decision that came
 * too late. The define call registers the field type that resolutionPanel names by its xtype, so
 * it has to run before such a panel is created. A check only passes its value to the caller's
 * onChoice; nothing is stored here.
 */
import { KLOR } from "#lib/utils";
import type { PlatformSpecifics as RecordOpener } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxsearchutils/platform-specifics";
import { translate, translateWords } from "#toolkit/core/texts";
import { KLORRadioField } from "#toolkit/shared/form";
import { type CheckFieldOptions, Container, define, type Item } from "#toolkit/toolkit";
import type { Resolution } from "../commands.ts";

export interface Choice {
  label: string;
  value: Resolution;
  /** What else it costs. */
  price?: string;
}

/**
 * The result may be undefined, so callers have to cope without an opener.
 */
export function recordOpener(): RecordOpener | undefined {
  return KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics");
}

interface ResolutionOptions extends CheckFieldOptions, Pick<Choice, "price"> {}

class ResolutionField extends KLORRadioField<ResolutionOptions> {
  override initialize(): void {
    super.initialize();
    const { price } = this.__settings;
    if (!price) return;
    // Set as textContent, so markup characters in a price appear literally.
    this.__labelElement.append(
      Object.assign(document.createElement("span"), { className: "tools-price", textContent: price }),
    );
  }
}

define("com.tarvonel.client.toolspages.screens.ResolutionField", "tools.resolution", ResolutionField);

/** The choices as radio buttons, below a heading. */
export function resolutionPanel(
  choices: Choice[],
  current: Resolution | null,
  onChoice: (value: Resolution) => void,
): Item[] {
  // Labels may contain line breaks as markup, which become "\n" here. If current is null, no value
  // equals it and every button starts unchecked.
  const items = choices.map(({ label, value, price }) => ({
    xtype: "tools.resolution",
    price,
    name: "conflictOperation",
    label: label.replace(/<br\s*\/?>/g, "\n"),
    value,
    labelAlign: "right",
    checked: value === current,
    listeners: { check: () => onChoice(value) },
  }));
  const heading = translate("IPAD006_TAG180", "Resolution");
  // Created here rather than left as a configuration, because the role is set on its element.
  const group = Container.create({ items, ariaLabel: heading });
  group.element.role = "group";
  return [
    { xtype: "klor.label", cls: "tools-subheader", text: heading },
    group as unknown as Item,
    {
      xtype: "klor.label",
      cls: "tools-footnote",
      text: translate("IPAD006_TAG183", "Resolution will be applied at next sync"),
    },
  ];
}

/** Says that the conflict is gone, so that trying again wouldn't help. */
export async function tellChoiceCameLate(): Promise<void> {
  const text =
    "Your choice came too late: a sync has already dealt with this item. If it stays in conflict, please decide again.";
  await KLOR.Msg.alert({ text: translateWords(text) });
}
