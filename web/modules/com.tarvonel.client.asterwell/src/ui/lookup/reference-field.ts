import { createGuard, packageName } from "#lib/utils";
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { ask, findBy } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import { type NodeType, objectOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { type Lookup, lookUp } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import type { FieldDescribe } from "#modules/com.tarvonel.client.data/src/impl";
import { isLocalId } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/change";
import { KLORLookupField, type LookupOptions } from "#toolkit/shared/form/lookup-field";
import { savesEnd } from "../record/edited-record.ts";
import type { RecordField, RecordFieldOptions } from "../record/record-field.ts";

export type ReferenceOptions = RecordFieldOptions &
  LookupOptions &
  Pick<Lookup, "columns" | "searchColumns"> & {
    /** The request that finds the records, without "ASTERWELL." in front. */
    mvcEvent?: string | null;
  };

/** The fields that a machine takes over from its product, and the columns of a search that hold them. */
const FROM_PRODUCT = {
  Category__c: "CategoryId__c__id",
  DeviceType2__c: "DeviceType2__c__id",
  Brand2__c: "Brand2__c__id",
};

/**
 * Fields that tell places and machines with the same name apart, since every farm has a "Stable 1". They are shown and
 * searched.
 */
const WHOSE: [kind: NodeType, fields: string[]][] = [
  ["LOCATION", ["Parent__c", "Account__c"]],
  ["SUBLOCATION", ["Location__c", "Account__c"]],
  ["IB", ["Serial_Lot_Number__c", "Site__c", "Company__c"]],
];

/**
 * A reference to another record. It shows the record's name, and its value is the id. The name can't be typed, only chosen, so
 * that the field always refers to a real record.
 */
export class ReferenceField extends KLORLookupField implements RecordField {
  declare readonly __settings: ReferenceOptions;
  readonly describe!: FieldDescribe;
  #id = "";
  #recordId = "";
  #companions: Values = {};
  readonly #alone = createGuard();
  /** The value before the field was cleared. */
  #cleared: Values = {};

  protected override __prepare(settings: ReferenceOptions): ReferenceOptions {
    const { label, fld } = settings;
    const describe = { name: label ?? "", label, referenceTo: fld?.referenceTo ?? undefined };
    return super.__prepare({ describe, ...settings }) as ReferenceOptions;
  }

  override initialize(): void {
    super.initialize();
    this.on("ontap", () => void this.#alone(() => this.#choose()));
  }

  override showStored(id: unknown, recordId?: unknown): void {
    const shown = this.#id;
    this.#recordId = String(recordId);
    this.#id = String(id ?? "");
    this.#companions = {};
    if (this.#id !== shown) this.#show(""); // a value that stays the same doesn't flicker
    if (this.#id) void this.#showName(this.#id);
  }

  override getStored(): string {
    return this.#id;
  }

  /** The values that a chosen product adds to the record. */
  getCompanions(): Values {
    return this.#companions;
  }

  /**
   * Reads the name from the record itself, since the office may have renamed it. If the device doesn't have the record, it may
   * still know the name, or Ferrodesk may have the record.
   */
  async #showName(id: string): Promise<void> {
    await savesEnd(id); // the technician may just have renamed that record
    const fields = ["Id", "Name"];
    const objects = this.describe.referenceTo ?? [];
    const sources = [
      ...[...objects, "SFRecordName"].map((objectName) => ({ objectName })),
      ...objects.map((objectName) => ({ objectName, doQueryQDL: true })),
    ];
    for (const source of sources) {
      const [row] = await ask("ASTERWELL.GET_RECORDS", { ...source, fields, id });
      if (id !== this.#id || this.isDestroyed) return;
      if (!row) continue;
      this.#show(nameOf(row));
      return;
    }
  }

  /** Fires no "change", since this isn't an edit by the technician. */
  #show(name: string): void {
    this.__keepOption("value", name);
    this.__showValue(name);
    this.updateReadOnlyValue();
  }

  async #choose(): Promise<void> {
    if (this.getReadOnly()) return;
    const recordId = this.#recordId;
    const row = await lookUp(this.#lookup);
    // the page may show another record now, or the same one with a new id from a sync
    if (row && currentIdOf(recordId) === currentIdOf(this.#recordId)) this.#take(row);
  }

  get #lookup(): Lookup {
    const { describe } = this;
    const { meta, columns, searchColumns, mvcEvent } = this.__settings;
    const [objectName = ""] = describe.referenceTo ?? [];
    const title = `${describe.label} ${translate("IPAD014_TAG136", "Lookup")}`;
    const find: Lookup["find"] = (question) => findBy(mvcEvent || "GET_RECORDS", { ...question, doQueryQDL: true });
    if (!meta) return { title, objectName, columns, searchColumns, find };
    const [, whose] = WHOSE.find(([kind]) => objectOf(kind) === objectName) ?? [];
    const apart = whose && ["Name", ...whose.map(packageName)].map((name) => ({ name }));
    if (objectName !== "Product2") return { title, objectName, columns: apart, searchColumns: apart, find };
    return { title, objectName, columns: meta.productDisplayFields, searchColumns: meta.productSearchFields, find };
  }

  override doClearIconTap(): void {
    this.#take({});
  }

  override saveCurrentValue(): void {
    this.#cleared = { Id: this.#id, Name: String(this.getValue() ?? "") };
    super.saveCurrentValue();
  }

  override restoreCurrentValue(): void {
    super.restoreCurrentValue();
    this.#take(this.#cleared);
  }

  #take(row: Values): void {
    const old = this.#id;
    this.#id = String(row["Id"] ?? "");
    this.#companions = Object.fromEntries(
      Object.entries(FROM_PRODUCT).flatMap(([field, column]) => (column in row ? [[field, row[column]]] : [])),
    );
    this.#show(nameOf(row));
    this.fire("change", this, this.#id, old);
  }
}

/** A record that was created on the device may have only an id. */
function nameOf({ Id, Name }: Values): string {
  return String(Name || (isLocalId(String(Id)) ? Id : ""));
}
