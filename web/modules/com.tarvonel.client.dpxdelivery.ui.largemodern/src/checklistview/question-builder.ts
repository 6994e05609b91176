/*
 * Turns the questions of a checklist into numbered items with a suitable editor. For each field,
 * createFieldItem picks the editor by question type, and the methods further down add the settings
 * that the type needs, such as choices, decimals or a maximum length. The same plugin supplies the
 * validation handler, which marks a question as wrong and gives the issue list its number and a
 * way to jump to it.
 */
import { Constants } from "#modules/com.tarvonel.client.dpxdelivery/src/constants";
import type {
  DPXPageField,
  DPXPageQuestionField,
  Validation,
} from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import { DECIMALS_OF_READINGS } from "#modules/com.tarvonel.client.dpxdelivery/src/engine/checklists/questions";
import type { EditorRow } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields/editor-table";
import type { FieldEditor } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields/field-taps";
import {
  type Choice,
  type EditorSettings,
  SectionBuilderPlugin,
} from "#modules/com.tarvonel.client.dpxdelivery/src/screens/fields/section-builder";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { define, type ItemSettings } from "#toolkit/toolkit";
import { DPXQuestion } from "./question.ts";

/** Text editors for longer answers have several lines. */
const LINE_LENGTH = 255;

/** Question types whose editors have their own frame and title. */
const GROUPS = ["checkbox", "radio button"];

/** By the question's type. */
const EDITORS: Record<string, EditorRow> = {
  checkbox: ["__createChoices", "dpx.field.checkboxgroup", ""],
  "radio button": ["__createChoices", "dpx.field.radiogroup", ""],
  picklist: ["createPicklist", "dpx.field.picklist", ""],
  "multi-select picklist": ["createMultiPicklist", "dpx.field.multipicklist", ""],
  number: ["createNumber", "dpx.field.number", ""],
  date: [null, "dpx.field.date", ""],
  datetime: [null, "dpx.field.datetime", ""],
  textarea: ["createTextArea", "dpx.field.textarea", ""],
  string: ["createText", "dpx.field.text", ""],
};

/** Creates the questions for a checklist's sections, each with an editor for its kind of answer. */
export class CheckListSectionBuilderPlugin extends SectionBuilderPlugin {
  /**
   * One plugin builds all the sections, so the numbers run on from card to card: sections of three
   * and two questions get 1 to 3 and 4 to 5. A question that is left out uses up no number.
   */
  #count = 0;

  override get __fieldToEditorMap(): Record<string, EditorRow> {
    return EDITORS;
  }

  override createFieldItem(field: DPXPageField): ItemSettings | undefined {
    const question = field as DPXPageQuestionField;
    // the office has deleted the question, but the section still has a place for it
    if (!question.fieldName || !question.isFieldAccessible()) return undefined;
    const type = question.getQuestionType();
    // A type without an entry in the map counts as text.
    const isText = !(type in this.__fieldToEditorMap);
    // in a single line, a long read-only answer would be cut off
    const isShown = this.getView().deliveryEngine.getMetaModel()?.isDisplayOnly;
    // A text question of 1000 characters gets several lines, one of 255 a single line unless the
    // checklist is read-only.
    const hasLines = isText && (isShown || question.charLength > LINE_LENGTH);
    // The label is taken out of the editor's settings, since the frame around it shows it as the
    // title.
    const { label, ...editor } = this.__createFieldItemForDataType(question, hasLines ? "textarea" : type);
    const title = `${label}${question.required ? " *" : ""}`;
    const placeHolder = question.readOnly
      ? translatePage("TAG0063", "Not Entered")
      : translatePageWords("Tap to fill in");
    // Choice groups take the title themselves, and other editors get a fieldset for it. Those also
    // need the label as ariaLabel, because the editor no longer carries it.
    return {
      xtype: "dpx.question",
      fieldIndex: ++this.#count,
      sectionIndex: this.sectionIndex,
      field: GROUPS.includes(type)
        ? { ...editor, title }
        : { xtype: "klor.fieldset", title, items: { ...editor, placeHolder, ariaLabel: label } },
    };
  }

  protected override __addResponsiveConfig(_type: string, editor: EditorSettings): void {
    editor.width = "100%";
  }

  /** Marks the question if its answer is missing or wrong, and lists it by its number. */
  override validationHandler(this: FieldEditor): Validation {
    // Here "this" is the editor and not the plugin, so the plugin's own fields can't be used.
    const verdict = SectionBuilderPlugin.prototype.validationHandler.call(this);
    const question = this.up(DPXQuestion)!;
    // Runs for valid answers too, which removes the mark once the answer is put right.
    question.__markAsWrong(!verdict.isValid);
    if (verdict.isValid) return verdict;
    // A failed verdict that isn't flagged as invalid means that the answer is missing.
    const reason = verdict["isInvalid"]
      ? (verdict["demand"] ?? translatePageWords("the value entered is invalid"))
      : translatePageWords("required field");
    return {
      ...verdict,
      message: `${verdict["fieldLabel"]} - ${reason}`,
      questionNumber: question.getFieldIndex(),
      // The arrow function keeps "this" as the editor, which __reveal needs to give it the focus.
      errorCorrectionhandler: () => question.__reveal(this),
    };
  }

  // Settings for each kind of answer

  protected __createChoices(field: DPXPageField, editor: EditorSettings): void {
    const choices = (field as DPXPageQuestionField).getPicklistValues();
    editor["items"] = choices.map(({ label, value }) => ({ label, value, labelAlign: "right", width: "100%" }));
  }

  override createPicklist(field: DPXPageField, editor: EditorSettings): void {
    this._createPicklistWithPLValues(field, editor, choicesOf(field));
  }

  override createMultiPicklist(field: DPXPageField, editor: EditorSettings): void {
    this._createMultiPicklistWithPLValues(field, editor, choicesOf(field));
  }

  override createNumber(field: DPXPageField, editor: EditorSettings): void {
    super.createNumber(field, editor);
    // Set after the inherited settings so that these win. A scale above the decimals for readings
    // is kept, and a smaller or missing one is raised to them. The step "any" allows every
    // decimal, as in an HTML number input.
    Object.assign(editor, { precision: Math.max(DECIMALS_OF_READINGS, field.scale || 0), stepValue: "any" });
  }

  override createText(field: DPXPageField, editor: EditorSettings): void {
    super.createText(field, editor);
    // A length that is missing or 0 becomes 255.
    editor["maxLength"] = field.charLength || LINE_LENGTH;
  }
}

/** Starts with the empty choice, as picklists of records do. */
function choicesOf(field: DPXPageField): Choice[] {
  // Put into a new array, so the question's own list of values stays as it is.
  const none = { label: translatePage("TAG244", "--None--"), value: Constants.NO_VALUE };
  return [none, ...(field as DPXPageQuestionField).getPicklistValues()];
}

// CheckListSections names its plugin by this type, so the two strings have to match.
define(
  "com.tarvonel.client.dpxdelivery.ui.largemodern.checklistview.CheckListSectionBuilderPlugin",
  "dpx.delivery.checklistsectionbuilder",
  CheckListSectionBuilderPlugin,
);
