import { Deferred, type Outcome } from "#lib/utils";
import { FieldSet as BaseFieldSet } from "#modules/com.tarvonel.client.data/src/impl";
import { describeObject } from "../meta-data/describes.ts";

/** The fields of a table, from the describe of its object. */
export class FieldSet extends BaseFieldSet {
  /**
   * Calls back before it returns, if the fields or their describe are in memory. Code that builds many records relies on
   * that.
   */
  static override getFieldSet(tableName: string, onSuccess?: (fieldSet: BaseFieldSet) => void): Outcome<BaseFieldSet> {
    const outcome = new Deferred<BaseFieldSet>();
    if (onSuccess) outcome.done(onSuccess);
    const known = FieldSet.fieldSets[tableName];
    if (known) return outcome.resolve(known).promise();
    describeObject({ objectName: tableName, sync: true })
      .done(({ fields }) => outcome.resolve(FieldSet.fieldSets[tableName] ?? new FieldSet(fields, tableName)))
      .fail(() => outcome.reject(`The fields of ${tableName} are not known on this device`));
    return outcome.promise();
  }
}
