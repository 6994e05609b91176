import { BaseObject } from "#lib/api";
import { escapeMarkup, KLOR, type PackageFields, packageField, packageFields, setPackageField } from "#lib/utils";
import type { FieldTypes } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import type {
  EventInfo,
  LayoutField,
  LineSectionDescription,
  LinkedProcess,
  ValueSource,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { setParent } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/lines/parent-of-line";
import type { PageDataSet, TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { officeMistake } from "#toolkit/core/office-mistakes";
import { Constants } from "../../constants.ts";
import { DPXUtils } from "../../utils.ts";
import { supportedEvents } from "../events.ts";
import type {
  ChangedLine,
  DPXPageModelBinding,
  DPXPageModelDetailBinding,
  FlatLines,
  Getter,
  Pair,
  Setter,
  Validation,
} from "../fields/binding.ts";
import type { ChosenRecord, MappingTarget } from "../fields/field-mapping.ts";
import { FieldOwner } from "../fields/field-owner.ts";
import type { DPXPageField } from "../fields/page-field.ts";
import { DPXPageReferenceField } from "../fields/reference-field.ts";
import { type FieldRecord, fieldNameOf } from "../layout-fields.ts";
import { labelSetting } from "../page-section.ts";
import { pairOf, storedValue } from "../values.ts";
import { addLines, completeAdded, type LineGrid } from "./add-lines.ts";
import { EditedLine, type LineRow } from "./edited-line.ts";
import { type ParentField, parentFieldOf } from "./parent-field.ts";

/** A line section of a page. All its lines share its fields, which are bound to the line that is being edited. */
export class DPXPageDetail extends FieldOwner<LineSectionDescription> {
  override readonly record = new EditedLine(this);
  override readonly objectName = this.#layout("Object_Name__c") ?? "";
  override title = this.#layout("Name__c") ?? "";
  /** The key of the lines in the page's data. */
  readonly layoutId = this._data.dtlLayoutId;
  /** Whether the org lets the technician add such lines, whatever the page says. */
  readonly isCreateable =
    !this.#parentField?.isMissing && this.root.getObjectInfo(this.objectName)?.["createable"] !== false;
  /** Why the section can't show any lines, as markup. */
  readonly __mistake = this.#parentField?.isMissing
    ? officeMistake("part", escapeMarkup(this.title), `${this.objectName} has no field "${this.#parentField.name}"`)
    : undefined;
  readonly allowNewLines = this.isCreateable && Boolean(this.#layout("Allow_New_Lines__c"));
  readonly allowDeleteLines = Boolean(this.#layout("Allow_Delete_Lines__c"));
  readonly actionOnZeroLines = this.#layout("Action_On_Zero_Lines__c");
  /** For the editor of a single line. */
  readonly colCount = 1;
  readonly labelAlignment = labelSetting("align");
  readonly labelStyle = labelSetting("style");
  /** The processes that can be opened from a line. */
  readonly linkedProcesses = KLOR.sort(
    (this._data.linkedProcesses ?? []).map((process) => DPXPageDetailLinkedProcess.create(process)),
    "sequence",
  )!;
  readonly events = supportedEvents(this._data.events);
  /** The lookup field for adding several lines at once. Missing if the technician may not see it. */
  readonly multiAddSearchField = this.#findSearchField();

  initialize(): void {
    const { fields } = this._data;
    this.addHiddenFields(fields);
    const nodes = fields.map((field) => this.addField(field));
    this._children["fields"] = KLOR.sort(nodes, "sequence");
    this.#addSearchField();
  }

  get sequence(): number {
    return this.#layout("Sequence__c") ?? 0;
  }

  /** Saves number the sections by it. */
  set sequence(sequence: number) {
    setPackageField(this._data.DetailLayout, "Sequence__c", sequence);
  }

  /** The fields in the order of the layout. */
  getAllFieldData(): DPXPageField[] {
    return this.getChildNode("fields") as DPXPageField[];
  }

  /** The fields as the layout has them. */
  getAllDetailFields(): LayoutField[] {
    return this._data.fields;
  }

  /** The fields that the technician may see. */
  get shownFields(): DPXPageField[] {
    return this.getAllFieldData().filter((field) => field.isFieldAccessible());
  }

  get #parentField(): ParentField | undefined {
    return parentFieldOf(this._data, this.root.getRawPageMetaData(), this.root.objMetadataMap);
  }

  /** The field of a new line that refers to the header, with its value. */
  get parent(): TransactionRecord {
    const field = this.#parentField;
    const model = this.root.getDataModel();
    const header = model.getData()?.getRawValues();
    const line: TransactionRecord = {};
    if (field && header) setParent(line, field.name, header, (name) => pairOf(model.getHeldValue(name)).value);
    return line;
  }

  getEventInfoFor(eventType: string): EventInfo | undefined {
    return this.events.find((event) => event.eventType === eventType);
  }

  override resolveDependencies(): void {
    super.resolveDependencies();
    for (const field of this.getAllFieldData()) {
      if (!(field instanceof DPXPageReferenceField) || !field.lookupContext) continue;
      const { contextSource = "" } = field;
      if (["CURRENT_RECORD", "PARENT_RECORD"].includes(contextSource)) continue;
      const logger = KLOR.getLoggingService().getLogger("DPXPageDetail");
      logger.warning(`Unknown context source type, defaulting to current record! =>${contextSource}`);
    }
  }

  override contextOf({ contextSource }: Pick<DPXPageReferenceField, "contextSource">): FieldOwner {
    return contextSource === "PARENT_RECORD" ? this.root.getHeaderMetaModel() : this;
  }

  // All lines

  /** Ties the section to the grid of another module, which gets a single changed line when the page is shown anew. */
  createBinding(setter: Setter, getter?: Getter | null, context?: unknown): DPXPageModelDetailBinding {
    const show = (shown: FlatLines | ChangedLine | object[], change?: unknown) => {
      if (Array.isArray(shown) || "lines" in shown) setter.call(context as never, shown as never, change as never);
    };
    return this.bindGrid(show, getter, context);
  }

  /** The same for a grid that can change a single line. */
  bindGrid(setter: Setter, getter?: Getter | null, context?: unknown): DPXPageModelDetailBinding {
    return this.root.getDataModel().createDetailBinding(`details.${this.layoutId}`, setter, getter, context);
  }

  getDataBinding(): DPXPageModelBinding | undefined {
    return this.root.getDataModel().getBindingHash()[`details.${this.layoutId}`];
  }

  /** The text that is shown for a value. Most fields also write it into the pair. */
  textOf(fieldName: string, pair: Pair): unknown {
    const field = this.getFieldInfo(fieldName);
    return field ? field.display(pair) : pair.value;
  }

  /** The same as markup, for other modules. */
  translate(fieldName: string, value: unknown, pair: Pair = pairOf(value)): unknown {
    const type = this.getFieldInfo(fieldName)?.datatype ?? "";
    return DPXUtils.prepareDataForDisplay(this.textOf(fieldName, pair), type);
  }

  /** Puts a value into a line, whether the grid shows the field or not. */
  fill(row: LineRow, fieldName: string, pair: Pair): void {
    const shown = this.textOf(fieldName, pair);
    row.data[`${fieldName}__key`] = pair;
    if (row.raw) Object.assign(row.raw, { [fieldName]: shown, [`${fieldName}__key`]: pair });
    row.set?.(fieldName, shown);
  }

  /** The types of all fields of the object, by name. */
  getAllFieldTypes(): FieldTypes[string] {
    return this.root.getFieldTypes()[this.objectName] ?? {};
  }

  getAllObjectFieldTypes(): FieldTypes[string] {
    return this.getAllFieldTypes();
  }

  /** The types of the fields in the layout, by the layout's own names for types. */
  getFieldTypes(): FieldTypes[string] {
    const { fields } = this._data;
    return Object.fromEntries(
      fields.map((field) => [fieldNameOf(field), packageField(field.fieldDetail, "DataType__c") ?? ""]),
    );
  }

  override isFieldRequired(field: FieldRecord): boolean {
    return this.root.getDetailMetaModel()!.isFieldRequired(this.objectName, field);
  }

  /** The field may be one that no screen shows. */
  getControllingFieldInfo(fieldName: string): DPXPageField | undefined {
    return this.getFieldInfo(fieldName);
  }

  /** The value that a lookup's filter compares with, from the given line or otherwise from the one being edited. */
  getRelatedBindingValue(fieldName: string, source?: ValueSource, line?: LineRow["data"]): unknown {
    if (source === "CURRENTRECORDHEADER" || !line) return this.record.getRelatedValue(fieldName, source);
    return this.root.getDetailMetaModel()!.getRelatedBindingValue(fieldName, "CURRENTRECORD", { valueHash: line });
  }

  async addNew(grid: LineGrid): Promise<void> {
    this.#note("addNew");
    return addLines(this, grid);
  }

  async addMultipleNew(grid: LineGrid, selection: Pair[], chosen: ChosenRecord[]): Promise<void> {
    this.#note("multiAdd");
    return addLines(this, grid, selection, chosen);
  }

  /** Also called for lines that other modules have added. */
  onAddRecordsComplete(records: PageDataSet[], chosen: ChosenRecord[], grid: LineGrid): Promise<void> {
    return completeAdded(this, records, chosen, grid);
  }

  /** Other modules cover the page, run its events, and leave the rest to this. */
  onInvokeEventsComplete(): void {
    this.root.getDeliveryEngine().onInvokeEventsComplete();
  }

  #note(action: "addNew" | "multiAdd"): void {
    KLOR.getLoggingService().getLogger("DPXDELIVERY-PAGE-DETAIL-MODEL").info(`Performing ${action}()`);
  }

  // The line that is being edited

  setRowBindingContext(row?: LineRow): void {
    this.setExtendedEditRowBindingContext(row);
  }

  setExtendedEditRowBindingContext(row?: LineRow): void {
    this.record.open(row);
    this.setCurrentRecordType();
  }

  /** For a dialog that closes: detaches its editors from the page. */
  resetRowBindingContext(): void {
    for (const field of this.getAllFieldData()) field.releaseEditor();
    this.setExtendedEditRowBindingContext();
  }

  executeBindings(): void {
    this.record.executeBinding();
  }

  /** The fields whose input isn't valid. */
  validateFields(): Validation[] {
    return this.record.validateBindings().filter(({ isValid }) => !isValid);
  }

  persistBindings(): void {
    this.extendedEditPersistBindings();
  }

  /** Writes what was changed in the editors into the line. */
  extendedEditPersistBindings(): void {
    if (!this.isDisplayOnly && !this.record.isLocked) this.record.confirm();
  }

  override executeFieldMappings(field: DPXPageReferenceField, chosen: ChosenRecord): void {
    const target: MappingTarget = {
      bindings: this.getBindingHash(),
      types: this.getAllFieldTypes(),
      decimalsOf: (name) => this.root.getDecimals(this.objectName, name),
      store: ({ name, pair }) => this.record.setValueToPath(name, pair),
    };
    this.root.getFieldMappings().fill(target, field.fieldMappingId, chosen);
  }

  /** Fills a line that isn't open in editors. */
  executeGridFieldMappings(
    field: DPXPageReferenceField,
    chosen: ChosenRecord,
    row?: LineRow,
    types = this.getAllFieldTypes(),
  ): void {
    if (!row) return;
    const target: MappingTarget = {
      bindings: {},
      types,
      decimalsOf: (name) => this.root.getDecimals(this.objectName, name),
      store: ({ name, pair }) => {
        // an empty reference in the chosen record doesn't clear the one that the line has
        if (pair.key || types[name] !== "reference") this.fill(row, name, pair);
      },
    };
    this.root.getFieldMappings().fill(target, field.fieldMappingId, chosen);
  }

  /** Without a new choice the line keeps its record type. */
  override setCurrentRecordType(recordTypeId?: string | null): void {
    const own = storedValue(this.record.getReferenceValueFromPath(Constants.RECORD_TYPE_ID));
    super.setCurrentRecordType(recordTypeId || (own as string));
  }

  /** A lookup can only be used if it says whose records it finds. */
  #findSearchField(): string | undefined {
    const name = this.#layout("Multi_Add_Search_Field__c") ?? "";
    const shown = this._data.fields.find((field) => fieldNameOf(field) === name)?.fieldDetail;
    const found = shown ? packageField(shown, "Related_Object_Name__c") : this.#layout("Multi_Add_Search_Object__c");
    const isLookup = this.root.getFieldInfoFromName(this.objectName, name)?.dataType === "reference";
    return isLookup && found ? name : undefined;
  }

  /** Adding lines through a lookup needs the lookup's field even if the lines don't show it. */
  #addSearchField(): void {
    const name = this.multiAddSearchField;
    if (!name || this.getFieldInfo(name)) return;
    const Related_Object_Name__c = this.#layout("Multi_Add_Search_Object__c");
    this.addField({ fieldDetail: packageFields({ Field_API_Name__c: name, Related_Object_Name__c }) });
  }

  #layout<Name extends keyof PackageFields & string>(name: Name): PackageFields[Name] | undefined {
    return packageField(this._data.DetailLayout, name);
  }
}

/** A process that can be opened from a line. */
export class DPXPageDetailLinkedProcess extends BaseObject implements LinkedProcess {
  readonly title: string;
  readonly processId: string;
  readonly sequence: number;

  constructor({ title, processId, sequence }: LinkedProcess) {
    super();
    this.title = title;
    this.processId = processId;
    this.sequence = sequence;
  }
}

const engine = KLOR.Package("com.tarvonel.client.dpxdelivery.engine");
engine.Class("DPXPageDetail", DPXPageDetail);
engine.Class("DPXPageDetailLinkedProcess", DPXPageDetailLinkedProcess);
