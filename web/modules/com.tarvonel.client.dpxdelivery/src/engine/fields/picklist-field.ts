import { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { delegate } from "#lib/utils/delegate";
import type {
  Choice,
  Positions,
  TransactionField,
} from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import type { RecordTypeInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { translatePage } from "#toolkit/core/texts";
import { Constants } from "../../constants.ts";
import { storedValue } from "../values.ts";
import { type DPXPageModelBinding, DPXPageModelPicklistBinding, type Pair } from "./binding.ts";
import type { FieldOwner } from "./field-owner.ts";
import { DPXPageField, type FieldChange } from "./page-field.ts";

/** A field with choices. The record type, and often another field, decide which of them are offered. */
export class DPXPagePicklistField extends DPXPageField {
  /** Labels by value. Grids ask for every cell, and searching the choices each time would take too long. */
  #labels?: Map<unknown, string>;

  /** The field that the choices depend on. */
  get controllingPicklist(): string | undefined {
    return this.owner.getControllingPicklist(this._data);
  }

  get isDependentPickList(): boolean {
    return Boolean(this.controllingPicklist);
  }

  /** Whether nothing can be chosen here until the technician has chosen a record type. */
  get waitsForRecordType(): boolean {
    const { root, objectName } = this.owner;
    return !this.owner.getRecordTypeField()?.readOnly && root.getRecordTypesFor(objectName).length > 0;
  }

  /**
   * A dependent field follows the one it depends on, which also passes on changes of the record type. All others follow the
   * record type directly.
   */
  override resolveDependencies(): void {
    const leaders = [this.controllingPicklist, Constants.RECORD_TYPE_ID].map((name) =>
      this.owner.getFieldInfo(name ?? ""),
    );
    this.follow(leaders.find((leader) => leader));
    if (!this.controllingPicklist || leaders[0]?.isPlaced) return;
    const logger = KLOR.getLoggingService().getLogger("DPXDELIVERY-DPXPAGEFIELD");
    logger.warning(`${this.fieldName} is a dependent picklist but the controlling picklist is not modeled!`);
  }

  getControllerBinding(): DPXPageModelBinding | undefined {
    return this.owner.getFieldInfo(this.controllingPicklist ?? "")?.getDataBinding();
  }

  /**
   * Starts with the empty choice. A dependent field offers the choices that are valid with the new value in `change`, unless
   * `ignoresLeader` is set.
   */
  override getPicklistValues(change?: FieldChange | null, ignoresLeader = false): Choice[] {
    const all = this.choices();
    // nobody can choose here, and the current value has to be among the choices to be shown
    if (this.isDisplayOnly || this.info?.updateable === false) return withEmptyChoice(all);
    const offered =
      this.isDependentPickList && !ignoresLeader ? choicesAt(this.#positionsFor(change?.value), all) : all;
    const ofRecordType = choicesAt(this.#positionsOfRecordType(), all);
    const allowed = ofRecordType.length > 0 ? offered.filter((choice) => ofRecordType.includes(choice)) : offered;
    return withEmptyChoice(allowed);
  }

  /** Empty for a value that isn't among the choices. */
  getPicklistEntryLabelFor(value: unknown): string {
    return this.labelOf(value) ?? "";
  }

  override display(pair: Pair): unknown {
    const stored = super.display(pair);
    return this.toText(stored);
  }

  /** A value that isn't among the choices is shown as it is. */
  protected toText(stored: unknown): unknown {
    return this.labelOf(stored) ?? stored;
  }

  protected labelOf(value: unknown): string | undefined {
    this.#labels ??= new Map(withEmptyChoice(this.choices()).map((choice) => [choice.value, choice.label]));
    return this.#labels.get(value);
  }

  protected override makeBinding(): DPXPageModelBinding {
    return DPXPageModelPicklistBinding.create(this.owner.record, this.fieldName, rankOf(this.info, this.owner));
  }

  #positionsFor(controllingValue: unknown): Positions | undefined {
    const { root, objectName } = this.owner;
    const choices = root.getPicklistValuesFromFieldName(objectName, this.controllingPicklist!);
    const { dependendPicklist } = choices.find(({ value }) => value === controllingValue) ?? {};
    return dependendPicklist?.find(({ fieldAPIName }) => fieldAPIName === this.fieldName)?.value;
  }

  #positionsOfRecordType(): Positions | undefined {
    const { picklistsForRecordType } = this.owner.getCurrentRecordTypeInfo() ?? {};
    const own = picklistsForRecordType?.find(({ picklistName }) => picklistName === this.fieldName);
    return own?.picklistValues[0]?.value;
  }
}

delegate<DPXPagePicklistField, FieldOwner>(
  DPXPagePicklistField,
  ["getRecordTypeField", "getControllingPicklistFields"],
  ({ owner }) => owner,
);

/** A field with several values at once, stored as a text such as "A;C". */
export class DPXPageMultiPicklistField extends DPXPagePicklistField {
  /** Grids also pass labels that they already show. These stay as they are. */
  override getPicklistEntryLabelFor(value: unknown): string {
    return labelled(value, (part) => this.labelOf(part) ?? part);
  }

  protected override toText(stored: unknown): unknown {
    return labelled(stored, (part) => this.labelOf(part));
  }
}

export class DPXPageRecordTypeField extends DPXPagePicklistField {
  override get datatype(): string {
    return "recordtype";
  }

  override get fieldLabel(): string {
    return translatePage("TAG087", "Record Type");
  }

  /** The record type depends on no other field. */
  override resolveDependencies(): void {}

  protected override makeBinding(): DPXPageModelBinding {
    return new RecordTypeBinding(this.owner);
  }

  override getPicklistValues(): Choice[] {
    return withEmptyChoice(this.choices());
  }

  /** Makes the other fields offer the choices of the new record type. */
  triggerRecordTypeChanged(event: Event<FieldChange>): void {
    const value = event.data?.value;
    this.owner.setCurrentRecordType(value === Constants.NO_VALUE ? null : (value as string));
    this.triggerEvent(event);
  }

  override display(pair: Pair): unknown {
    pair.value = super.display(pair);
    return pair.value;
  }

  protected override announce(value: unknown): void {
    this.triggerRecordTypeChanged(new Event("CHANGED", this, { value }));
  }

  /** A record may have a type that only the office can choose. */
  protected override labelOf(value: unknown): string | undefined {
    return super.labelOf(value) ?? this.#describeType(value)?.name;
  }

  protected override choices(): Choice[] {
    const recordTypes = this.owner.root.getRecordTypesFor(this.owner.objectName);
    return recordTypes
      .filter(({ recordTypeId }) => this.#describeType(recordTypeId)?.["available"] !== false)
      .map(({ name, recordTypeId }) => ({ label: name, value: recordTypeId }));
  }

  #describeType(id: unknown): RecordTypeInfo | undefined {
    const { recordTypeInfos = [] } = this.owner.root.getObjectInfo(this.owner.objectName) ?? {};
    return recordTypeInfos.find(({ recordTypeId }) => recordTypeId === id);
  }
}

/** Mappings and code snippets may set a record type by its name in the configuration. */
class RecordTypeBinding extends DPXPageModelPicklistBinding {
  constructor(private readonly owner: FieldOwner) {
    super(owner.record, Constants.RECORD_TYPE_ID, 0);
  }

  protected override show(value: unknown, params?: unknown): void {
    const recordTypes = this.owner.root.getRecordTypesFor(this.owner.objectName);
    const given = storedValue(value);
    super.show(recordTypes.find(({ fixedName }) => fixedName === given)?.recordTypeId ?? given, params);
  }
}

/** The field's level in a chain of dependent picklists. Lower ranks are filled first. */
function rankOf(field: TransactionField | undefined, owner: FieldOwner): number {
  if (!field?.dependentPicklist || !field.controllerName) return 1;
  return 1 + rankOf(owner.root.getFieldInfoFromName(owner.objectName, field.controllerName), owner);
}

function withEmptyChoice(choices: Choice[]): Choice[] {
  const none = { label: translatePage("TAG244", "--None--"), value: Constants.NO_VALUE };
  return [none, ...choices.map(({ label, value }) => ({ label, value }))];
}

/** The choices at these positions, in the field's own order. */
function choicesAt(positions: Positions | undefined, choices: Choice[]): Choice[] {
  const allowed = new Set(positions?.split(";"));
  return choices.filter((_choice, position) => allowed.has(String(position)));
}

function labelled(value: unknown, labelOf: (part: string) => string | undefined): string {
  const parts = String(value ?? "").split(";");
  return parts.flatMap((part) => labelOf(part) ?? []).join(";");
}

const engine = KLOR.Package("com.tarvonel.client.dpxdelivery.engine");
engine.Class("DPXPagePicklistField", DPXPagePicklistField);
engine.Class("DPXPageMultiPicklistField", DPXPageMultiPicklistField);
engine.Class("DPXPageRecordTypeField", DPXPageRecordTypeField);
