import {
  DataRecord,
  type FieldDescribe,
  FieldSet,
  type LoadReferencesOptions,
} from "#modules/com.tarvonel.client.data/src/impl";

/** A record that exists only on screen, and brings its own describe along. */
export class VirtualRecord extends DataRecord {
  declare objectDescribe: { fields: FieldDescribe[] };

  protected override __loadFieldSet(tableName = ""): void {
    this._useFieldSet(new FieldSet(this.objectDescribe.fields, tableName));
  }

  override writeRecord(success?: () => void): void {
    success?.();
  }

  override deleteRecord(success?: () => void): void {
    success?.();
  }

  override loadReferences({ onSuccess }: LoadReferencesOptions): void {
    onSuccess?.();
  }
}
