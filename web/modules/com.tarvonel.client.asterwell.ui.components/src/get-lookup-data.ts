/*
 * Answers a search with a single SOQL query to the org and returns its records as values for
 * display. Questions come in two shapes: one names its object, the other is about products and is
 * first converted to the first shape. From there on, the columns, the condition and the shown
 * values are all derived from the same question. If the operation fails, the answer is an empty
 * list.
 */
import { KLOR } from "#lib/utils";
import { ExplorerOperation } from "#modules/com.tarvonel.client.asterwell.offline.model/src/explorer-operation";
import { Http } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import {
  columnsOf,
  holdsText,
  shownValues,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/org-list";
import { relayToScreen } from "#modules/com.tarvonel.client.asterwell.offline.model/src/relay-to-screen";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import type { Ask } from "#modules/com.tarvonel.client.mvc/src/api";
import type { RecordQuestion } from "./look-up.ts";

type Name = "UICOMPONENTS.GET_LOOKUP_DATA";

/** A search for products, as other modules ask for it. */
export interface ProductQuestion {
  filter?: string | null;
  displayFields?: string[] | null;
  searchFields?: string[] | null;
  productDesc?: { fields?: DescribedField[] } | null;
}

/**
 * Names its members differently from the descriptions used elsewhere; `aboutProducts` translates
 * them.
 */
interface DescribedField {
  fieldAPIName: string;
  fieldLabel?: string;
  /** In capital letters. */
  type?: string;
  referenceTo?: string;
  relationshipName?: string;
}

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "UICOMPONENTS.GET_LOOKUP_DATA": { ask: RecordQuestion | ProductQuestion; answer: Values[] };
  }
}

/** Finds records in the org, including those that the device doesn't have. Finds none without a connection. */
export class GetLookupData extends ExplorerOperation<Name> {
  protected override async perform(asked: Ask<Name>): Promise<Values[]> {
    // Only a RecordQuestion has `objectName`, so its presence tells the two shapes apart.
    const question = "objectName" in asked ? asked : aboutProducts(asked);
    const condition = holdsText(question);
    // An empty condition drops the WHERE as well, since SOQL doesn't allow one with nothing after
    // it.
    const query = `SELECT ${columnsOf(question)} FROM ${question.objectName} ${condition && `WHERE ${condition}`}`;
    const { records } = await new Http().query<object>(query, { throws: "unheard" });
    // A reference comes back as the name of its record, such as "Northfield Dairy" in AccountId,
    // and not as an id.
    return records.map((record) => shownValues(record, question));
  }

  protected override recover(): Values[] {
    return [];
  }
}

function aboutProducts({ filter, displayFields, searchFields, productDesc }: ProductQuestion): RecordQuestion {
  const described = (productDesc?.fields ?? []).map(({ fieldAPIName: name, fieldLabel: label, ...field }) => {
    // Turns a single name into a list and a missing one into an empty list: "Account" becomes
    // ["Account"].
    const referenceTo = [field.referenceTo ?? []].flat();
    // The converted type and list must follow the spread, or the original ones would overwrite
    // them. "REFERENCE" becomes "reference".
    return [name, { ...field, name, label, type: field.type?.toLowerCase(), referenceTo }] as const;
  });
  return {
    objectName: "Product2",
    fields: displayFields ?? ["Id", "Name"],
    searchFields: searchFields ?? [],
    fieldsDescribe: Object.fromEntries(described),
    text: filter ?? "",
  };
}

KLOR.Package("com.tarvonel.client.asterwell.ui.components.commands").Class(
  "GetLookupData",
  relayToScreen("UICOMPONENTS.GET_LOOKUP_DATA", "onGetLookupDataComplete"),
);
KLOR.Package("com.tarvonel.client.asterwell.ui.components.operations").Class("GetLookupData", GetLookupData);
