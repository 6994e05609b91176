import { BaseObject } from "#lib/api";
import { KLOR, NUMBER_TYPES } from "#lib/utils";
import type { UpdatableFields } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/field-update-rule-validator";
import type { FieldTypes, RuleSets } from "#modules/com.tarvonel.client.dpxbizrules/src/impl/rules";
import { type Callback, CompositionMetaModel } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type {
  Choice,
  PageLayoutDocument,
  ProcessType,
  RecordType,
  TransactionDescribe,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { RuleEntry } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations/page-layout";
import type { TransactionRecord } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import type { Process, UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";
import type { DPXPageModelBinding } from "./fields/binding.ts";
import { type ChosenRecord, DPXFieldMappingModel, type MappingTarget } from "./fields/field-mapping.ts";
import { type FieldRecord, fieldNameOf, objectNameIn } from "./layout-fields.ts";
import type { DPXPageDetail } from "./lines/page-detail.ts";
import { DPXPageDetails } from "./lines/page-details.ts";
import { DPXPageHeader } from "./page-header.ts";
import { DPXPageModel } from "./page-model.ts";
import { type ComputedPage, writeResults } from "./rules/compute-fields.ts";
import { PageRules } from "./rules/page-rules.ts";
import { fieldTypesOf, isBusinessRule, isFormula, ruleSets, rulesIn } from "./rules/rule-sets.ts";

/** The page of an open process: its header, its line sections, and the descriptions of their objects. */
export class DPXPageMetaModel extends CompositionMetaModel<PageLayoutDocument> implements ComputedPage {
  /** The describes of objects, by name. Screens may add more with `describeObject`. */
  readonly objMetadataMap: Record<string, TransactionDescribe | undefined> = {};
  readonly #fields = new Map<TransactionDescribe, Map<string, TransactionField>>();
  readonly #recordTypes: Record<string, RecordType[] | undefined> = {};
  protected readonly __dataModel: DPXPageModel = this.createDataModel();
  readonly #fieldMappings: DPXFieldMappingModel;
  readonly rules = new PageRules(this);
  readonly #logger = KLOR.getLoggingService().getLogger("DPXD-PAGE-META-MODEL");
  /** The other views that the record qualifies for. */
  associatedViewProcesses: DPXPageAssociatedViewProcesses[] = [];

  constructor(
    layout: PageLayoutDocument,
    private readonly userInfo: UserInfo,
    private readonly deliveryEngine: DeliveryEngineImpl,
  ) {
    super(layout);
    this.isDisplayOnly = this.getProcessType() === "VIEW RECORD";
    this.#fieldMappings = DPXFieldMappingModel.create(layout);
  }

  protected createDataModel(): DPXPageModel {
    return DPXPageModel.create(this);
  }

  /** Builds the page once all its objects are described, and then calls back. */
  async initialize(handler?: () => void, context?: unknown): Promise<void> {
    this.#logger.info("initializing the meta model...");
    this.title = pageTitle();
    const { header, details } = this._data.page;
    const layouts = [header.headerLayout, ...details.map(({ DetailLayout }) => DetailLayout)];
    const objectNames = [...new Set(layouts.map(objectNameIn))];
    this.#logger.info("triggering request to describe objects");
    await Promise.all(objectNames.map((objectName) => this.describeObject(objectName)));
    this.#logger.info("triggering request to get record types");
    await Promise.all(
      objectNames.map(async (objectName) => {
        // already loaded with the describes
        this.#recordTypes[objectName] = await request(this.deliveryEngine, "DPXDELIVERY.GET_RECORD_TYPES", {
          objectName,
        });
      }),
    );
    this._children["header"] = DPXPageHeader.create(header, this);
    this.getHeaderMetaModel().initialize();
    this._children["details"] = DPXPageDetails.create(details, this);
    this.getDetailMetaModel()!.initialize();
    this.resolveDependencies();
    handler?.call(context);
  }

  destroy(): void {
    this.__dataModel.destroy();
  }

  override resolveDependencies(): void {
    this.getHeaderMetaModel().resolveDependencies();
    this.getDetailMetaModel()?.resolveDependencies();
  }

  getDeliveryEngine(): DeliveryEngineImpl {
    return this.deliveryEngine;
  }

  getDataModel(): DPXPageModel {
    return this.__dataModel;
  }

  getRawPageMetaData(): PageLayoutDocument {
    return this._data;
  }

  getUserInfo(): UserInfo {
    return this.userInfo;
  }

  getProcessType(): ProcessType {
    return this._data.response.dpxProcessType;
  }

  /** Whether the page creates its record, which is only stored with the first save. */
  get makesRecord(): boolean {
    return ["STANDALONE CREATE", "SOURCE TO TARGET ALL"].includes(this.getProcessType());
  }

  getHeaderMetaModel(): DPXPageHeader {
    return this._children["header"] as DPXPageHeader;
  }

  /** Checklists have none. */
  getDetailMetaModel(): DPXPageDetails | undefined {
    return this._children["details"] as DPXPageDetails | undefined;
  }

  /** The line sections in the order of the page. */
  get lineSections(): DPXPageDetail[] {
    return (this.getDetailMetaModel()?.getChildNode("details") ?? []) as DPXPageDetail[];
  }

  // Objects and their fields

  /** Fetches an object's describe, unless the page already has it. Lookups need the one of the object that they search. */
  async describeObject(objectName: string, callback?: Callback): Promise<TransactionDescribe> {
    const describe =
      this.objMetadataMap[objectName] ??
      (await request(this.deliveryEngine, "DPXDELIVERY.DESCRIBE_OBJECT", { objectName }));
    this.onDescribeObjectComplete(objectName, describe, { callback });
    return describe;
  }

  onDescribeObjectComplete(
    objectName: string,
    describe: TransactionDescribe,
    { callback }: { callback?: Callback } = {},
  ): void {
    this.objMetadataMap[objectName] = describe;
    callback?.handler.call(callback.context);
  }

  getObjectInfo(objectName: string): TransactionDescribe | undefined {
    return this.objMetadataMap[objectName];
  }

  getObjectLabel(objectName: string): string {
    return this.getObjectInfo(objectName)?.label ?? objectName;
  }

  getObjectPluralLabel(objectName: string): string {
    return this.getObjectInfo(objectName)?.labelPlural ?? objectName;
  }

  /** Nothing for a field that the technician may not see. */
  getFieldInfo(objectName: string, field: FieldRecord): TransactionField | undefined {
    return this.getFieldInfoFromName(objectName, fieldNameOf(field));
  }

  getFieldInfoFromName(objectName: string, fieldName: string): TransactionField | undefined {
    const describe = this.getObjectInfo(objectName);
    if (!describe) return undefined;
    let fields = this.#fields.get(describe);
    if (!fields) {
      fields = new Map(describe.fields.map((field) => [field.name, field]));
      this.#fields.set(describe, fields);
    }
    return fields.get(fieldName);
  }

  getLabel(objectName: string, fieldName: string): string {
    return this.getFieldInfoFromName(objectName, fieldName)?.label ?? fieldName;
  }

  getFieldType(objectName: string, fieldName: string): string | undefined {
    return this.getFieldInfoFromName(objectName, fieldName)?.dataType;
  }

  /** The number of decimals that the server keeps; nothing if the field doesn't hold a number. */
  getDecimals(objectName: string, fieldName: string): number | undefined {
    const field = this.getFieldInfoFromName(objectName, fieldName);
    return field && NUMBER_TYPES.includes(field.dataType) ? field.scale : undefined;
  }

  getPicklistValuesFromFieldName(objectName: string, fieldName: string): Choice[] {
    return this.getFieldInfoFromName(objectName, fieldName)?.picklistValues ?? [];
  }

  /** All fields that others may depend on. */
  getAllPicklists(objectName: string): TransactionField[] {
    const { fields = [] } = this.getObjectInfo(objectName) ?? {};
    return fields.filter(({ dataType }) => dataType === "picklist" || dataType === "boolean");
  }

  // Fields as layouts have them

  getFieldLabel(objectName: string, field: FieldRecord): string {
    return this.getFieldInfo(objectName, field)?.label ?? fieldNameOf(field);
  }

  getPrecision(objectName: string, field: FieldRecord): number {
    return this.getFieldInfo(objectName, field)?.precision ?? 0;
  }

  getScale(objectName: string, field: FieldRecord): number {
    return this.getFieldInfo(objectName, field)?.scale ?? 0;
  }

  isFieldAccessible(objectName: string, field: FieldRecord): boolean {
    return this.getFieldInfo(objectName, field)?.accessible ?? false;
  }

  isFieldRequired(objectName: string, field: FieldRecord): boolean {
    return !this.getFieldInfo(objectName, field)?.nillable;
  }

  isFieldReadOnly(objectName: string, field: FieldRecord): boolean {
    return !this.getFieldInfo(objectName, field)?.updateable;
  }

  /** The field that the choices depend on. */
  getControllingPicklist(objectName: string, field: FieldRecord): string | undefined {
    const { dependentPicklist, controllerName } = this.getFieldInfo(objectName, field) ?? {};
    return (dependentPicklist && controllerName) || undefined;
  }

  getPicklistValues(objectName: string, field: FieldRecord): Choice[] {
    return this.getFieldInfo(objectName, field)?.picklistValues ?? [];
  }

  getFieldTypes(): FieldTypes {
    return fieldTypesOf(this.objMetadataMap);
  }

  /** Without the master record type. */
  getRecordTypesFor(objectName: string): RecordType[] {
    return this.#recordTypes[objectName] ?? [];
  }

  /** The record types by object, for business rules. */
  getRecordTypeMaps(): Record<string, RecordType[] | undefined> {
    return this.#recordTypes;
  }

  getCurrentRecordTypeInfo(recordTypeId: string | null | undefined, objectName: string): RecordType | undefined {
    return recordTypeId
      ? this.getRecordTypesFor(objectName).find((type) => type.recordTypeId === recordTypeId)
      : undefined;
  }

  // Rules and mappings

  getBindingHash(): Readonly<Record<string, DPXPageModelBinding | undefined>> {
    return this.__dataModel.getBindingHash();
  }

  /** Other modules may ask any part of a page for related values, but only fields and lines have some. */
  getRelatedBindingValue(): void {}

  getFieldMappings(): DPXFieldMappingModel {
    return this.#fieldMappings;
  }

  /**
   * Fills other fields from the record that was chosen in a lookup field: the header's, unless `bindings` has others. The value
   * of a field without an editor goes into `values`, or without those into the page's record.
   */
  executeFieldMappings(
    { fieldMappingId }: { fieldMappingId?: string | null },
    chosen: ChosenRecord,
    bindings?: MappingTarget["bindings"] | null,
    values?: Record<string, unknown> | null,
    types?: MappingTarget["types"] | null,
  ): void {
    const target: MappingTarget = {
      bindings: bindings ?? this.getBindingHash(),
      types: types ?? this.getHeaderMetaModel().getFieldTypes(),
      // with types of its own, the record isn't the header
      decimalsOf: (name) => (types ? undefined : this.getDecimals(this.getHeaderMetaModel().objectName, name)),
      store: ({ name, value }) => {
        if (values) values[name] = value;
        else this.__dataModel.setValueToPath(name, value);
      },
    };
    this.#fieldMappings.fill(target, fieldMappingId, chosen);
  }

  /** Runs the formulas on the records that have just been loaded. */
  evaluateFieldUpdateRules(): void {
    this.rules.computeOnLoad();
  }

  /** Writes the results of formulas into a record and its lines. Returns whether anything has changed. */
  applyFieldUpdateResults(
    values: TransactionRecord,
    response: TransactionRecord,
    fields: UpdatableFields,
    types: FieldTypes,
  ): boolean {
    return writeResults(values, response, fields, { types, objects: this.objMetadataMap });
  }

  getBusinessRules(): RuleEntry[] {
    return rulesIn(this._data.page, isBusinessRule);
  }

  /** The business rules by the part of the page that they check: the header or a line section. */
  getBusinessRulesHash(): RuleSets {
    return ruleSets(this._data, this.objMetadataMap, isBusinessRule);
  }

  getFieldUpdateRules(): RuleEntry[] {
    return rulesIn(this._data.page, isFormula);
  }

  getFieldUpdateRulesHash(): RuleSets {
    return ruleSets(this._data, this.objMetadataMap, isFormula);
  }

  setAssociatedViewProcesses(processes?: readonly Process[] | null): void {
    this.associatedViewProcesses = (processes ?? []).map((process) => DPXPageAssociatedViewProcesses.create(process));
  }
}

/** Another view of the record. */
export class DPXPageAssociatedViewProcesses extends BaseObject {
  readonly title: string;
  readonly processId: string;

  constructor({ process_name, process_unique_id }: Process) {
    super();
    this.title = process_name ?? "";
    this.processId = process_unique_id;
  }
}

/** The web page that hosts the transaction may override its title. */
export function pageTitle(usual = ""): string {
  const { klor_dpx_delivery_process_title: title } = globalThis as { klor_dpx_delivery_process_title?: string };
  return KLOR.getClient().getApplicationParameter("klor-dpx-hide-title-bar") ? "" : title || usual;
}

const engine = KLOR.Package("com.tarvonel.client.dpxdelivery.engine");
engine.Class("DPXPageMetaModel", DPXPageMetaModel);
engine.Class("DPXPageAssociatedViewProcesses", DPXPageAssociatedViewProcesses);
