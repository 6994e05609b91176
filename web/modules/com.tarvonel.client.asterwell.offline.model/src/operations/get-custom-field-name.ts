/*
 * Loads the describe of each object named in the question and picks out the fields that were asked
 * for. Objects and fields that the device doesn't know are missing from the answer.
 */
import { KLOR } from "#lib/utils";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";

type Name = "ASTERWELL.FETCH_CUSTOM_FIELD";

/** Returns the fields that the device knows, with their labels. */
export class GetCustomFieldName extends Operation<Name> {
  protected override async perform({ kConfigDict }: Ask<Name>): Promise<Answer<Name>> {
    // Several fields of one object need its describe only once.
    const objects = [...new Set(kConfigDict.map(({ objectName }) => objectName))];
    // A describe that can't be loaded becomes undefined and adds no fields below, while the other
    // objects are still answered.
    const found = await Promise.all(objects.map((name) => shareDescribe(name).catch(() => undefined)));
    return found.flatMap((describe) => {
      const wanted = kConfigDict.filter(({ objectName }) => objectName === describe?.name);
      const names = new Set(wanted.map(({ fieldName }) => fieldName));
      // The result follows the order of the describe, not that of the question.
      return (describe?.fields ?? [])
        .filter(({ name }) => names.has(name))
        .map(({ name, label }) => ({ object_api_name: describe!.name, api_name: name, label: label ?? "" }));
    });
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("GetCustomFieldName", GetCustomFieldName);
