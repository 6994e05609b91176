import { KLOR } from "#lib/utils";
import { Http } from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/http";
import {
  columnsOf,
  holdsText,
  shownValues,
} from "#modules/com.tarvonel.client.asterwell.offline.model/src/org/org-list";
import type { Values } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { type Ask, Operation, relay } from "#modules/com.tarvonel.client.mvc/src/api";
import type { RecordQuestion } from "./look-up.ts";

type Name = "UICOMPONENTS.GET_LOOKUP_DATA";

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    "UICOMPONENTS.GET_LOOKUP_DATA": { ask: RecordQuestion; answer: Values[] };
  }
}

/** Finds records in the org, including those that the device doesn't have. Finds none without a connection. */
export class GetLookupData extends Operation<Name> {
  protected override async perform(question: Ask<Name>): Promise<Values[]> {
    const condition = holdsText(question);
    const query = `SELECT ${columnsOf(question)} FROM ${question.objectName} ${condition && `WHERE ${condition}`}`;
    const { records } = await new Http().query<object>(query, { throws: "unheard" });
    return records.map((record) => shownValues(record, question));
  }

  protected override recover(): Values[] {
    return [];
  }
}

KLOR.Package("com.tarvonel.client.asterwell.ui.components.commands").Class(
  "GetLookupData",
  relay("UICOMPONENTS.GET_LOOKUP_DATA"),
);
KLOR.Package("com.tarvonel.client.asterwell.ui.components.operations").Class("GetLookupData", GetLookupData);
