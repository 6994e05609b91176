import type { PriorityField } from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/explorer-configuration";
import {
  listedFields,
  requiredFields,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/configuration/listed-fields";
import { currentIdOf } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/change-log";
import { readHeldEdit } from "#modules/com.tarvonel.client.asterwell.offline.model/src/edits/held-edits";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import {
  type NodeType,
  objectOf,
  type StoredRecord,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import type { PageLayoutAnswer, Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { hasRight } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/rights";
import { Container, type ContainerOptions, type Defaults, define } from "#toolkit/toolkit";
import type { Root as Metamodel } from "../../metamodel/root.ts";
import type { IBNode } from "../ibtree/node.ts";
import { saveWhileTyping } from "../saving.ts";
import { clearedBy } from "./dependent-picklists.ts";
import { EditedRecord, type RecordInfo, readAfterSaves } from "./edited-record.ts";
import type { Objections } from "./findings.ts";
import { pageFields } from "./page-fields.ts";
import type { RecordPage } from "./record.ts";
import { ShownField } from "./shown-field.ts";

interface RecordViewOptions extends ContainerOptions {
  nodeType: NodeType;
  meta: Metamodel;
}

/**
 * The fields for one kind of record, which are created once. Fires "all_fields_added" when that is done, and "edit" (record,
 * names) when the technician has changed some.
 */
export class RecordView extends Container<RecordViewOptions> {
  static override readonly options: Defaults<RecordView> = { ...Container.options, cls: "explorer-view", hidden: true };

  readonly meta!: Metamodel;
  readonly nodeType!: NodeType;
  #info?: Promise<RecordInfo | undefined>;
  #described: PageLayoutAnswer["DescribeResult"];
  #fields: ShownField[] = [];
  #record?: EditedRecord;
  #isShowing = false;

  override initialize(): void {
    super.initialize();
    saveWhileTyping(this.element, () => this.#holdTyped(), this.__lifetime);
    // "focusout" because browsers fire no "change" if a text has been typed and then restored
    this.element.addEventListener("focusout", () => this.takeEdits(), { signal: this.__lifetime });
  }

  /** Undefined if the device has no such record, or no describe of its object. */
  async read(id: string): Promise<EditedRecord | undefined> {
    this.#info ??= this.#prepare();
    const info = await this.#info;
    if (!info) this.#info = undefined; // a sync may still download the describe
    return readAfterSaves(id, async () => {
      const row = await ask("ASTERWELL.GET_PAGEDATA", { objectName: objectOf(this.nodeType), id });
      return info && row && new EditedRecord(info, row, await readHeldEdit(row));
    });
  }

  getViewType(): NodeType {
    return this.nodeType;
  }

  /** The fields that the office has listed. If there are none, the page shows all fields. */
  getPriorityFields(): PriorityField[] {
    return listedFields(this.meta, objectOf(this.nodeType));
  }

  /** The fields' positions on the page, by name. */
  getFields(): Record<string, number> {
    return Object.fromEntries(this.getPriorityFields().map(({ name, priority }) => [name, priority]));
  }

  getRequiredField(): RecordInfo["requiredFields"] {
    return requiredFields(this.meta, objectOf(this.nodeType));
  }

  renderNode(node: IBNode): Promise<void> {
    return (this.parent as RecordPage).showInView(node);
  }

  refreshData(): Promise<void> {
    return (this.parent as RecordPage).refreshData();
  }

  /** Shows what rules object to in the record. */
  showErrorConfirmation(findings?: Partial<Objections> | null): void {
    const [errors, warnings] = [findings?.errors ?? [], findings?.warnings ?? []];
    if (!this.#record || errors.length + warnings.length === 0) return;
    (this.parent as RecordPage).__dispute(this.#record, { ...findings, errors, warnings });
  }

  hideErrorConfirmation(): void {
    if (!this.isHidden()) (this.parent as RecordPage).endDispute();
  }

  async #prepare(): Promise<RecordInfo | undefined> {
    const objectName = objectOf(this.nodeType);
    const answer = await ask("ASTERWELL.GET_PAGELAYOUT", { objectName });
    if (!answer.DescribeResult || this.isDestroyed) return undefined;
    const listed = this.getPriorityFields();
    this.#described = answer.DescribeResult;
    this.#makeFields(answer, listed);
    return {
      objectName,
      meta: answer.DescribeResult.fields.map((field) => ({ ...field, readOnly: !field.updateable })),
      dataValidationRules: answer.dataValidationRules,
      requiredFields: this.getRequiredField(),
    };
  }

  #makeFields({ DescribeResult, describeLayoutResult }: PageLayoutAnswer, listed: PriorityField[]): void {
    const { fields: described, createable, updateable, recordTypeInfos = [] } = DescribeResult!;
    const isOffices = this.nodeType === "ACCOUNT" || (createable === false && updateable === false);
    const context = {
      meta: this.meta,
      described,
      recordTypes: describeLayoutResult?.recordTypeMappings ?? [],
      closedRecordTypes: recordTypeInfos.flatMap((type) => (type["available"] === false ? type.recordTypeId : [])),
    };
    const fields = pageFields(described, listed, isOffices);
    this.#fields = fields.map((field) => new ShownField(field, context));
    for (const field of this.#fields) field.widget.on("change", () => this.#take([field]), undefined, { own: true });
    this.add(this.#fields.map(({ widget }) => widget));
    this.fire("all_fields_added");
  }

  /** Takes over the record's values after they have been read again. */
  __renew(row: StoredRecord): void {
    this.#holdTyped();
    this.#record!.renew(row as Values);
  }

  /** If the page already shows this record, text that is being typed stays. */
  showRecord(record: EditedRecord): void {
    const isSame = record === this.#record;
    this.#record = record;
    const isLocked = !hasRight("updateable", currentIdOf(record.id), this.#described);
    for (const field of this.#fields) field.lock(isLocked);
    this.#showFields(this.#fields.filter((field) => !isSame || field.content === "as given"));
    this.#holdTyped();
  }

  /**
   * Shows the record's values, which doesn't count as an edit. All fields get new choices, since these may have changed even if
   * the value hasn't.
   */
  #showFields(fields: ShownField[]): void {
    this.#isShowing = true;
    try {
      for (const field of this.#fields) field.offerChoices(this.#record!.values);
      for (const field of fields) field.show(this.#record!.values);
    } finally {
      this.#isShowing = false;
    }
  }

  /** Takes all edits, including text in a field that the technician hasn't left yet. */
  takeEdits(): void {
    this.#take(this.#fields);
  }

  #holdTyped(): void {
    // a required field that is empty is about to get another value
    const typed = this.#fields.filter((field) => field.content === "edited" && !field.isMissing);
    this.#record?.holdTyped(Object.assign({}, ...typed.map((field) => field.typed)));
  }

  /** The labels of fields whose text can't be stored, with what the fields take instead. */
  get __unusable(): string[] {
    const unusable = this.#fields.filter(({ content }) => content === "unusable");
    return unusable.map(({ label, widget }) => {
      const { demand } = widget.isValid();
      return demand ? `${label} (${demand})` : label;
    });
  }

  #take(fields: readonly ShownField[]): void {
    if (this.#isShowing || !this.#record) return;
    for (const field of fields) {
      field.mark(); // marks the field if its text can't be stored, since it may look like any valid number
      if (field.content === "edited") this.#takeEdit(field, this.#record);
    }
    this.#holdTyped();
  }

  #takeEdit(field: ShownField, record: EditedRecord): void {
    const edit = field.takeEdit();
    const changed = { ...edit, ...clearedBy(edit, record.values, this.#described!.fields) };
    Object.assign(record.values, changed);
    this.#showFields(this.#fields.filter((other) => other !== field && other.name in changed));
    this.fire("edit", record, Object.keys(changed));
  }
}

define("com.tarvonel.client.asterwell.record.RecordView", "asterwell.recordview", RecordView);
