/*
 * Asks the org for the describe of each data object, hands the answers to the run through learn,
 * and later turns them into statements that fill three tables. Providers that look up fields or
 * record types read them from the run, so this one has to perform before they do.
 */
import { KLOR } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { fieldRows, SQLSchema } from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
import { batchesOf } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/batches";
import type { ObjectDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";
import { askDescribe } from "../describes.ts";
import { creatingAnew } from "../own-tables.ts";
import { dataObjects } from "../sync-run.ts";
import { SyncProvider } from "./sync-provider.ts";

/** Downloads the describes of the org's objects. */
export class DescribeObjectProvider extends SyncProvider {
  protected readonly messages = {
    beforerun: "Before starting describe object sync",
    step: "Describing object definitions",
    success: "Describe object sync finished successfully",
    status: "cleaning up describe object sync provider",
  };

  protected async perform(): Promise<void> {
    // The requests run at the same time, and nothing is learned until the last answer is in. A
    // single failure rejects them all and leaves the run without any of these describes.
    for (const describe of await Promise.all(dataObjects().map((name) => this.#ask(name)))) this.sync.learn(describe);
  }

  async #ask(name: string): Promise<ObjectDescribe> {
    const describe = await askDescribe(this.sync.http, name);
    // An empty list of fields counts as a failure too. If it were learned, conditionsBy would know
    // no field of the object and return no conditions, and its records would be skipped silently.
    if (!describe.fields?.length) throw new Error(`The org has sent no describe of ${name}`);
    return describe;
  }

  override cleanup(): Sql[] {
    const describes = [...this.sync.describes.values()];
    const fields = describes.flatMap((describe) => fieldRows(describe.name, describe, 0));
    // The numbers run on across objects: if the first has 3 fields and the second has 2, their
    // rows get 1 to 5. Since local_id comes after the spread, it replaces one that a row may
    // already have.
    const numbered = fields.map((field, index) => ({ ...field, local_id: index + 1 }));
    return [
      ...creatingAnew("ObjectDescribe"),
      ...creatingAnew("SFObjectDescribe"),
      ...describes.flatMap((describe) => {
        const { name, label, keyPrefix } = describe;
        const text = JSON.stringify(describe);
        return [
          SQLSchema.getInsertQuery("ObjectDescribe", { ObjectName: name, DescribeResult: text }),
          SQLSchema.getInsertQuery("SFObjectDescribe", {
            object_name: name,
            object_describe: text,
            key_prefix: keyPrefix,
            label,
          }),
        ];
      }),
      ...creatingAnew("SFObjectField"),
      ...batchesOf(numbered).map((rows) => SQLSchema.getInsertQuery("SFObjectField", rows, true)),
    ];
  }
}

KLOR.Package("com.tarvonel.client.asterwell.sync.service.impl").Class("DescribeObjectProvider", DescribeObjectProvider);
