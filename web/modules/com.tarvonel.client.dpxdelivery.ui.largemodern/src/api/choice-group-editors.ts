/*
 * Makes the radio and checkbox groups usable as editors of page fields. A stored value comes in
 * through setValueHandler and leaves through getValueHandler as a pair whose key and value are the
 * same. An empty value is set as NO_VALUE, and pairOf turns that back into an empty text on the
 * way out.
 */
import { Constants } from "#modules/com.tarvonel.client.dpxdelivery/src/constants";
import type { DPXPageField, Pair } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { storedValue } from "#modules/com.tarvonel.client.dpxdelivery/src/engine/values";
import {
  type ChoiceGroupOptions,
  KLORCheckboxGroup,
  KLORRadioGroup,
} from "#modules/com.tarvonel.client.ui.components.modern/src/form";
import { type Container, define, offerAsOptions } from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "dpx.field.radiogroup": typeof RadioGroupField;
    "dpx.field.checkboxgroup": typeof CheckboxGroupField;
  }
}

type Question = ChoiceGroupOptions & { label?: string };

const { NO_VALUE } = Constants;

/** A question with one answer. */
export class RadioGroupField extends KLORRadioGroup {
  compositionMetamodel?: DPXPageField;

  protected override __prepare(settings: Question): Question {
    return withTitle(super.__prepare(settings));
  }

  getQuestionField(): Container | undefined {
    return this.getParent();
  }

  override setValue(value: unknown): void {
    // Any falsy value counts as no answer, so 0 and false are replaced as well as null and an
    // empty text.
    super.setValue(value || NO_VALUE);
  }

  setValueHandler(given: unknown): void {
    this.setValue(storedValue(given));
  }

  getValueHandler(): Pair {
    return pairOf(this.getValue());
  }
}

/** A question with several answers, stored as a text such as "A;C". */
export class CheckboxGroupField extends KLORCheckboxGroup {
  compositionMetamodel?: DPXPageField;

  protected override __prepare(settings: Question): Question {
    return withTitle(super.__prepare(settings));
  }

  getQuestionField(): Container | undefined {
    return this.getParent();
  }

  setValueHandler(given: unknown): void {
    // setValue isn't overridden in this class, so the replacement happens here; calling setValue
    // directly skips it.
    this.setValue(storedValue(given) || NO_VALUE);
  }

  getValueHandler(): Pair {
    // With ";" as the delimiter, the answers A and C become "A;C". An empty array joins to an
    // empty text.
    return pairOf((this.getValue() as unknown[]).join(this.getDelimiter()));
  }
}

function withTitle(settings: Question): Question {
  // Only a missing title falls back to the label; an empty text is kept as the title.
  return { ...settings, title: settings.title ?? settings.label };
}

function pairOf(value: unknown): Pair {
  const answer = value === NO_VALUE ? "" : value;
  return { key: answer, value: answer } as Pair;
}

const api = "com.tarvonel.client.dpxdelivery.ui.largemodern.api";
define(`${api}.RadioGroupField`, "dpx.field.radiogroup", RadioGroupField);
define(`${api}.CheckboxGroupField`, "dpx.field.checkboxgroup", CheckboxGroupField);
offerAsOptions(RadioGroupField, "compositionMetamodel");
offerAsOptions(CheckboxGroupField, "compositionMetamodel");
