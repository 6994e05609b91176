import { KLORContainer } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { KLORCardPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/navigation";
import {
  type Accessors,
  beginningOf,
  type Component,
  type ContainerOptions,
  type Defaults,
  define,
  type Item,
  TextField,
} from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "dpx.question": typeof DPXQuestion;
  }
}

export interface QuestionOptions extends ContainerOptions {
  /** The question's index in the whole checklist. */
  fieldIndex: number;
  /** The index of the card that it is on. */
  sectionIndex?: number;
  /** The editor for the answer. */
  field: Item;
}

/** A question with its number and the editor for its answer. */
export interface DPXQuestion extends Accessors<Pick<QuestionOptions, "fieldIndex" | "sectionIndex">> {}
export class DPXQuestion extends KLORContainer<QuestionOptions> {
  static override readonly options: Defaults<DPXQuestion> = {
    ...KLORContainer.options,
    cls: "dpx-question",
    fieldIndex: 0,
    sectionIndex: 0,
  };

  protected override __prepare(settings: QuestionOptions): QuestionOptions {
    const { fieldIndex, field } = settings;
    const number = { xtype: "klor.label", cls: "dpx-question-number", text: String(fieldIndex) };
    return { ...super.__prepare(settings), items: [number, field] };
  }

  /** Shows whether something is wrong with the answer. */
  __markAsWrong(isWrong: boolean): void {
    this.toggleCls("dpx-question-container-invalid", isWrong);
  }

  /** Shows the question's card and scrolls to the question. If its answer can be typed, the editor gets the focus. */
  __reveal(editor: Component): void {
    const cards = this.up(KLORCardPanel)!;
    let card = this as unknown as Component;
    while (card.parent !== (cards as unknown)) card = card.parent!;
    const show = () => {
      this.scrollIntoView();
      if (editor instanceof TextField && !editor.__input.readOnly) editor.focus();
      else beginningOf(this).focus();
    };
    if (cards.getActiveItem() === card) {
      show();
    } else {
      cards.on("activeitemchange", show, undefined, { single: true });
      cards.setActiveItem(card);
    }
  }
}

define("com.tarvonel.client.dpxdelivery.ui.largemodern.checklistview.DPXQuestion", "dpx.question", DPXQuestion);
