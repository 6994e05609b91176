import { escapeMarkup, KLOR } from "#lib/utils";
import { assignable } from "#lib/utils/assignable";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { translatePage, translatePageWords } from "#toolkit/core/texts";
import { KLORAccordionPanel } from "#toolkit/shared/controls";
import { KLORPicklistModel } from "#toolkit/shared/form";
import type { Component, ItemSettings, Plugin } from "#toolkit/toolkit";
import { Constants } from "../../constants.ts";
import type {
  DPXPageField,
  DPXPagePicklistField,
  DPXPageReferenceField,
  Getter,
  Pair,
  Setter,
  Validation,
} from "../../engine.ts";
import type { EditorHost, FieldGroup } from "../hosts.ts";
import type { CheckboxField } from "./checkbox-editor.ts";
import { EDITORS, type EditorRow } from "./editor-table.ts";
import { runFieldEvent } from "./field-event.ts";
import { type FieldEditor, FieldTaps } from "./field-taps.ts";
import { arrangeLabels } from "./labels.ts";
import { complaintAbout, markAsWrong } from "./wrong-fields.ts";

/** The settings of an editor. */
export interface EditorSettings extends ItemSettings {
  readOnly: boolean;
  listeners: Record<string, (...args: never[]) => unknown>;
  compositionMetamodel: DPXPageField;
}

type Configure = (field: DPXPageField, editor: EditorSettings) => void;

export type Choice = ReturnType<DPXPagePicklistField["getPicklistValues"]>[number];

/** Shorter texts fit into one line. */
const LINE_LENGTH = 35;

/** Longer texts are edited in a dialog. */
const AREA_LENGTH = 250;

/** These fields have no cursor, so a hint says that a tap opens them. Picklists have their own text for "no choice". */
const OPENED_BY_TAP = ["reference", "date", "datetime", "textareaextended"];

/** Creates the editors for a page's sections. */
export class SectionBuilderPlugin extends FieldTaps implements Plugin {
  id?: string;
  /** Which section is being built. */
  sectionIndex = 0;
  protected __host!: EditorHost;

  /** Which editor each type of field gets. Builders of other modules put an extended copy in its place. */
  get __fieldToEditorMap(): Record<string, EditorRow> {
    return EDITORS;
  }

  init(host: Component): void {
    this.__host = host as EditorHost;
  }

  getView(): ReturnType<EditorHost["getView"]> {
    return this.__host.getView();
  }

  buildSection(group: FieldGroup, index: number): void {
    this.sectionIndex = index;
    const fields = group.getChildNode("fields") as DPXPageField[];
    const editors = fields.map((field) => this.createFieldItem(field)).filter((editor) => editor !== undefined);
    arrangeLabels(editors, group);
    try {
      const fieldSet = {
        xtype: "klor.fieldset",
        cls: "dpx-delivery-fieldset",
        width: "100%",
        labelAlign: "top",
        overrideFieldLabelAlign: false,
        itemId: itemIdOf(group),
        items: editors,
      };
      this.__host.addSectionContent(fieldSet, group, index);
    } catch (reason) {
      const logger = KLOR.getLoggingService().getLogger("dpxdelivery.ui.largemodern.api");
      logger.error(reason);
      logger.error(`Failed to build section: ${reason}`);
      KLOR.Msg.toast({ text: officeMistake("part", escapeMarkup(group.title ?? ""), reason) });
    }
  }

  /** Returns nothing for a field that the technician may not see. */
  createFieldItem(field: DPXPageField): ItemSettings | undefined {
    if (!field.isFieldAccessible()) return undefined;
    return this.__createFieldItemForDataType(field, dataTypeOf(field));
  }

  __createFieldItemForDataType(field: DPXPageField, dataType: string): EditorSettings {
    const [configure, xtype, emptyTag] = this.__fieldToEditorMap[dataType] ?? this.__fieldToEditorMap["string"]!;
    const isReadOnly = this.__host.getReadOnly();
    const editor: EditorSettings = {
      xtype,
      label: field.fieldLabel,
      labelAlign: "top",
      ...this.__lock(field),
      __emptyReadonlyTag: translatePage(emptyTag, "Not Entered"),
      required: !isReadOnly && field.required,
      itemId: `field_${field.fieldName}`,
      placeHolder:
        OPENED_BY_TAP.includes(dataType) && !field.readOnly ? translatePageWords("Tap to fill in") : undefined,
      isBarCodeAppendEnabled: field.datatype === "textarea",
      compositionMetamodel: field,
      listeners: {
        initialize: (created: FieldEditor) => this.#bind(field, created),
        blur: () => this.__host.fire("inputblur", this.__host, this.__host),
      },
    };
    if (configure) (this as unknown as Record<string, Configure>)[configure]!.call(this, field, editor);
    this.__addResponsiveConfig(dataType, editor);
    return editor;
  }

  /** How an editor shows that its field can't be changed here. */
  protected __lock({ readOnly }: DPXPageField): { readOnly: boolean; disabled?: boolean } {
    const isReadOnly = this.__host.getReadOnly();
    return { readOnly: isReadOnly, disabled: !isReadOnly && readOnly };
  }

  /** Puts two editors side by side if there is room. Long texts take the whole width. */
  protected __addResponsiveConfig(dataType: string, editor: EditorSettings): void {
    const isWide = dataType === "textarea" || dataType === "textareaextended";
    editor.responsiveConfig = { narrowScreen: { width: "100%" }, wideScreen: { width: isWide ? "100%" : "50%" } };
  }

  #bind(field: DPXPageField, editor: FieldEditor): void {
    const [setter, getter] = [editor.setValueHandler ?? editor.setValue, editor.getValueHandler ?? editor.getValue];
    const binding = field.createBinding(setter as Setter, getter as Getter, editor);
    const validate = () => {
      const verdict = this.validationHandler.call(editor);
      // the office may have shortened the field since: nobody has to change its number in order to save something else
      const isValid = verdict.isValid || Boolean(verdict["demand"] && !verdict["isRequired"] && binding.isFormerNumber);
      markAsWrong(editor, !isValid);
      return { ...verdict, isValid };
    };
    binding.setValidator({ handler: validate });
    const followValue = () => {
      showEmptiness(editor);
      // lets the technician see at once that a corrected value is valid
      if (editor.element.classList.contains("x-invalid")) validate();
    };
    editor.on("change", followValue, undefined, { own: true });
    showEmptiness(editor);
  }

  /** Runs on an editor. Says whether the page can be saved with its value, and if not, why. */
  validationHandler(this: FieldEditor): Validation {
    const field = this.compositionMetamodel!;
    const verdict = this.isValid();
    const isWrong = verdict.isRequired || verdict.isInvalid;
    if (!isWrong || !field.isFieldAccessible() || field.readOnly) return { ...verdict, isValid: true };
    const { fieldLabel, fieldName } = field;
    return {
      ...verdict,
      isValid: false,
      message: complaintAbout(fieldLabel, verdict),
      fieldLabel,
      fieldName,
      errorCorrectionhandler: () => {
        this.up(KLORAccordionPanel)?.setExpanded(true); // on phones, its part of the page may be collapsed
        this.scrollIntoView();
      },
    };
  }

  // Settings for each kind of editor

  createText(field: DPXPageField, editor: EditorSettings): void {
    editor["maxLength"] = field.charLength;
    this.#makeScannable(editor);
  }

  /** Without an icon to clear the field: a single tap would delete several lines. */
  createTextArea(field: DPXPageField, editor: EditorSettings): void {
    editor["clearIcon"] = false;
    this.createText(field, editor);
  }

  createTextAreaExtended(field: DPXPageField, editor: EditorSettings): void {
    editor.listeners["onreadonlytap"] = (tapped: FieldEditor) => this.onTextAreaTap(field, tapped);
    editor["moreLink"] = translatePage("TAG0054", "more");
    editor["editLink"] = translatePage("TAG0044", "edit");
    this.createTextArea(field, editor);
  }

  createNumber({ precision, scale }: DPXPageField, editor: EditorSettings): void {
    editor["precision"] = scale;
    if (scale > 0) editor["stepValue"] = "any";
    editor["len"] = precision - scale;
    this.#makeScannable(editor);
  }

  /** By default, phones offer only a few years. That is enough for an appointment, but a machine may be much older. */
  protected __createDate(_field: DPXPageField, editor: EditorSettings): void {
    const year = new Date().getFullYear();
    Object.assign(editor, { yearFrom: year - 50, yearTo: year + 50 });
  }

  createUrl(field: DPXPageField, editor: EditorSettings): void {
    this.#makeLink(field, editor, (tapped) => this.onUrlTap(field, tapped));
  }

  createEmail(field: DPXPageField, editor: EditorSettings): void {
    this.#makeLink(field, editor, (tapped) => this.onEmailTap(field, tapped));
  }

  createPhone(field: DPXPageField, editor: EditorSettings): void {
    this.#makeLink(field, editor, (tapped) => this.onTelephoneTap(field, tapped));
  }

  createLookup(field: DPXPageField, editor: EditorSettings): void {
    editor.listeners["ontap"] = (tapped: FieldEditor, value?: Pair) =>
      this.onLookupTap(field as DPXPageReferenceField, tapped, value);
  }

  createCheckbox(field: DPXPageField, editor: EditorSettings): void {
    editor["labelAlign"] = editor.readOnly ? "top" : "right";
    editor.listeners["ticked"] = (_ticked: CheckboxField) => void runFieldEvent(field);
  }

  createPicklist(field: DPXPageField, editor: EditorSettings): void {
    this._createPicklistWithPLValues(field, editor, choicesOf(field as DPXPagePicklistField));
  }

  createRecordType(field: DPXPageField, editor: EditorSettings): void {
    this.createPicklist(field, editor);
  }

  createMultiPicklist(field: DPXPageField, editor: EditorSettings): void {
    this._createMultiPicklistWithPLValues(field, editor, choicesOf(field as DPXPagePicklistField));
  }

  protected _createPicklistWithPLValues(field: DPXPageField, editor: EditorSettings, choices: Choice[]): void {
    editor["store"] = KLOR.create("klor.store", { model: KLORPicklistModel, data: choices });
    editor["emptyValue"] = Constants.NO_VALUE;
    const { controllingPicklist } = field as DPXPagePicklistField;
    if (!controllingPicklist) return;
    editor.cls = "dpx-delivery-dependent-field";
    if (!editor.readOnly) editor.disabled = field.readOnly || !leadingValue(field, controllingPicklist);
  }

  /** Leaves out the first choice, the empty one, since the technician can simply tick nothing. */
  protected _createMultiPicklistWithPLValues(field: DPXPageField, editor: EditorSettings, choices: Choice[]): void {
    this._createPicklistWithPLValues(field, editor, choices.slice(1));
  }

  #makeScannable(editor: EditorSettings): void {
    editor["enableBarcode"] = KLOR.getClient().isBarCodeEnabled();
  }

  #makeLink(field: DPXPageField, editor: EditorSettings, onTap: (tapped: FieldEditor) => void): void {
    editor.listeners["onreadonlytap"] = onTap;
    this.createText(field, editor);
  }
}

function itemIdOf(group: FieldGroup): string | undefined {
  const { dtlLayoutId, sectionDetail } = group.getData() as { dtlLayoutId?: string; sectionDetail?: { Id?: string } };
  return dtlLayoutId ?? sectionDetail?.Id;
}

function dataTypeOf({ datatype, charLength }: DPXPageField): string {
  if (datatype !== "string" && datatype !== "textarea") return datatype;
  if (charLength < LINE_LENGTH) return "string";
  return charLength <= AREA_LENGTH ? "textarea" : "textareaextended";
}

/** The field that this one depends on may already have its value when the editor is built. */
function choicesOf(field: DPXPagePicklistField): Choice[] {
  const { controllingPicklist } = field;
  return field.getPicklistValues(controllingPicklist ? { value: leadingValue(field, controllingPicklist) } : undefined);
}

function leadingValue({ owner }: DPXPageField, controllingPicklist: string): string {
  return String(owner.record.getRelatedValue(controllingPicklist) ?? "");
}

/** Marks the text that is shown instead of a missing value. */
function showEmptiness(editor: FieldEditor): void {
  if (editor.getReadOnly()) editor.toggleCls("klor-empty-editor", !editor.getReadOnlyValue(editor.getValue()));
}

assignable(SectionBuilderPlugin, "__fieldToEditorMap");
