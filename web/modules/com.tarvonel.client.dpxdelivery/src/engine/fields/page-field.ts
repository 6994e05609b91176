import { Event } from "#lib/api";
import { KLOR, type PackageFields, packageField } from "#lib/utils";
import { assignable } from "#lib/utils/assignable";
import { CompositionMetaModel } from "#modules/com.tarvonel.client.dpxconsole/src/api";
import type {
  Choice,
  EventInfo,
  LayoutField,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { Constants } from "../../constants.ts";
import { supportedEvents } from "../events.ts";
import { type FieldRecord, fieldNameOf } from "../layout-fields.ts";
import { storedValue } from "../values.ts";
import { DPXPageModelBinding, type Getter, type Pair, type Setter } from "./binding.ts";
import type { FieldOwner } from "./field-owner.ts";

/** What a field tells the fields that depend on it. */
export interface FieldChange {
  value?: unknown;
}

/**
 * A field of a page. Its editor fires "CHANGED" and "AFTER_CHANGED" on it when the technician changes something, and listens
 * for "PARENT_CHANGED", which says that a field this one depends on has changed. A field without an editor announces its
 * record's value itself.
 */
export class DPXPageField extends CompositionMetaModel<FieldRecord> {
  /** Missing for a field that the technician may not see. */
  protected readonly info?: TransactionField;
  readonly #binding: DPXPageModelBinding;
  /** The bindings that have an editor. The first is always the field's own. */
  readonly #edited: DPXPageModelBinding[] = [];

  constructor(
    record: FieldRecord,
    readonly owner: FieldOwner,
  ) {
    super(record, owner);
    this.info = owner.root.getFieldInfo(owner.objectName, record);
    this.#binding = owner.record.addBinding(this.makeBinding());
    this.releaseEditor();
  }

  get fieldName(): string {
    return fieldNameOf(this._data);
  }

  /** False for a field that is here only because fields of the page depend on it. */
  get isPlaced(): boolean {
    return "fieldDetail" in this._data;
  }

  get fieldLabel(): string {
    return this.owner.getFieldLabel(this._data);
  }

  get datatype(): string {
    return this.layout("DataType__c") ?? this.info?.dataType ?? "";
  }

  /** Called once the field is there, for classes that are derived from it. */
  initialize(): void {}

  get readOnly(): boolean {
    return this._isFieldReadOnly();
  }

  get required(): boolean {
    return this._isFieldRequired();
  }

  protected _isFieldReadOnly(): boolean {
    return this.owner.isFieldReadOnly(this._data) || Boolean(this.layout("Readonly__c")) || this.owner.record.isLocked;
  }

  protected _isFieldRequired(): boolean {
    const isRequired = this.owner.isFieldRequired(this._data) || Boolean(this.layout("Required__c"));
    return this.datatype !== "boolean" && isRequired;
  }

  get sequence(): number {
    return this.layout("Sequence__c") ?? 0;
  }

  get charLength(): number {
    return this.info?.length ?? 0;
  }

  get precision(): number {
    return this.owner.getPrecision(this._data);
  }

  get scale(): number {
    return this.owner.getScale(this._data);
  }

  get row(): number | undefined {
    return this.layout("Display_Row__c") ?? undefined;
  }

  get column(): number | undefined {
    return this.layout("Display_Column__c") ?? undefined;
  }

  get fieldWidth(): number {
    return this.layout("Width__c") ?? 0;
  }

  get fieldEvents(): EventInfo[] {
    return supportedEvents((this._data as Partial<LayoutField>).fieldEvents);
  }

  getFieldData(): FieldRecord {
    return this._data;
  }

  getFieldLabel(): string {
    return this.fieldLabel;
  }

  getPrecision(): number {
    return this.precision;
  }

  getScale(): number {
    return this.scale;
  }

  isFieldAccessible(): boolean {
    return this.owner.isFieldAccessible(this._data);
  }

  /** Fields with choices override this. The others have it only for screens that ask them anyway. */
  getPicklistValues(_change?: FieldChange | null, _ignoresLeader?: boolean): Choice[] {
    KLOR.getLoggingService().getLogger().warning("DPXPageField::getPicklistValues() is deprecated!");
    return KLOR.cloneObject(this.choices());
  }

  /** Editors ask for "Field Change". */
  getEventInfoFor(eventType: string): EventInfo | undefined {
    return this.fieldEvents.find((event) => event.eventType === eventType);
  }

  /** Ties an editor to the field, beside those that it has. */
  createBinding(setter: Setter, getter?: Getter | null, context?: unknown): DPXPageModelBinding {
    const free = this.#edited.find(({ editor }) => editor && (editor === context || editor.isDestroyed));
    return (free ?? this.#addPlace()).attach(setter, getter, context);
  }

  #addPlace(): DPXPageModelBinding {
    const isFirst = this.#edited.length === 0;
    const binding = isFirst ? this.#binding : this.owner.record.addBinding(this.makeBinding());
    this.#edited.push(binding);
    return binding;
  }

  /** Detaches all editors. */
  releaseEditor(): void {
    const [, ...further] = this.#edited.splice(0);
    for (const binding of further) this.owner.record.removeBinding(binding);
    this.#binding.attach((value: unknown) => this.announce(value));
  }

  getDataBinding(): DPXPageModelBinding {
    return this.#binding;
  }

  /** The text that a grid shows. It is derived from the stored value, except that references have a text of their own. */
  display(pair: Pair): unknown {
    if (isLeftAlone() && DATES.includes(this.datatype)) return pair.value;
    pair.value = storedValue(pair);
    return pair.value;
  }

  /** Follows the changes of another field, and passes them on to fields that depend on this one. */
  protected follow(leader?: DPXPageField): void {
    const passOn = ({ data }: Event<FieldChange>) => {
      this.triggerEvent(new Event("PARENT_CHANGED", this, data));
      if (!this.#binding.isEdited) this.#binding.executeBinding();
    };
    leader?.bind("CHANGED", passOn, this);
    leader?.bind("AFTER_CHANGED", ({ data }) => this.triggerEvent(new Event("AFTER_CHANGED", this, data)), this);
  }

  protected announce(value: unknown): void {
    this.triggerEvent(
      new Event<FieldChange>("CHANGED", this, { value: typeof value === "boolean" ? `${value}` : value }),
    );
  }

  protected makeBinding(): DPXPageModelBinding {
    return DPXPageModelBinding.create(this.owner.record, this.fieldName);
  }

  protected choices(): Choice[] {
    return this.owner.getPicklistValues(this._data);
  }

  /** A setting of the field in the layout. */
  protected layout<Name extends keyof PackageFields & string>(name: Name): PackageFields[Name] | undefined {
    return packageField((this._data as Partial<LayoutField>).fieldDetail, name);
  }
}

const DATES = ["date", "datetime"];

/** The office can have grids show dates exactly as the server sent them. */
function isLeftAlone(): boolean {
  return Boolean(KLOR.getClient().getApplicationParameter("klor-dpx-disable-translate-dates"));
}

/** A check box, which other fields may depend on. */
export class DPXPageBooleanField extends DPXPageField {
  override resolveDependencies(): void {
    this.follow(this.owner.getFieldInfo(Constants.RECORD_TYPE_ID));
  }

  /** An empty check box counts as unticked. */
  protected override announce(value: unknown): void {
    super.announce(value || false);
  }
}

assignable(DPXPageField, "fieldLabel", "readOnly", "required", "sequence", "fieldWidth");
const engine = KLOR.Package("com.tarvonel.client.dpxdelivery.engine");
engine.Class("DPXPageField", DPXPageField);
engine.Class("DPXPageBooleanField", DPXPageBooleanField);
