import { KLOR } from "#lib/utils";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { lookUp } from "./look-up.ts";

type Request = "DPXDELIVERY.GET_BUBBLEDATA";

const NOT_FOUND: Answer<Request> = { bubbleinfo: [{ key: "", value: "Info not available" }] };

/** Summarises a record that a lookup has found, with those of the lookup's columns that hold text. */
export class GetBubbleData extends Operation<Request> {
  protected override async perform(question: Ask<Request>): Promise<Answer<Request>> {
    const found = await lookUp({ ...question, callType: "BUBBLE", KeyWord: "" });
    const [record] = found?.records ?? [];
    if (!found || !record) return NOT_FOUND;
    const entries = found.search.shown.flatMap(({ field }) => record.FieldMap.filter(({ key }) => key === field.name));
    return { bubbleinfo: entries.filter(({ value }) => !value || typeof value === "string") };
  }

  protected override recover(): Answer<Request> {
    return NOT_FOUND;
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxdelivery.operations").Class("GetBubbleData", GetBubbleData);
