/*
 * Looks for products on the device first, lets addFromFerrodesk add to them for the same search,
 * and sorts the joined list by name.
 */
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { Values } from "../requests.ts";
import { addFromFerrodesk, byName, searchDevice } from "../search/record-search.ts";

type Name = "ASTERWELL.FIND_PRODUCTS";

/** Finds products to choose from for a machine. */
export class FindProducts extends Operation<Name> {
  protected override async perform({ displayFields: fields, ...question }: Ask<Name>): Promise<Values[]> {
    // objectName comes after the spread, so a value in the question can't replace it. The helpers
    // expect the columns as fields, hence the renaming above.
    const search = { ...question, objectName: "Product2", fields };
    return (await addFromFerrodesk(await searchDevice(search), search)).sort(byName);
  }

  protected override recover(): Values[] {
    return [];
  }
}

KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations").Class("FindProducts", FindProducts);
