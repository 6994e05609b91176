/** Reads the template and the data of an output document. */
import { KLOR } from "#lib/utils";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { translate } from "#toolkit/core/texts";
import { documentUtils } from "../dpxopdocdeliveryutils.ts";
import { describeObject } from "../utils/meta-data/describes.ts";
import { getIdForTable } from "../utils/meta-data/object-maps.ts";
import type { DisplayTag, DocumentData, DocumentMetadata, DocumentTemplate, DocumentUser } from "./requests.ts";

/**
 * Each text goes to `translate` together with its tag. The Record type demands an entry for every
 * member of DisplayTag, so a tag that is added there doesn't compile until it has a text here.
 */
const TEXTS: Record<DisplayTag, string> = {
  DPX004_TAG003: "This record does not meet the qualification criteria for this Output Document",
  DPX004_TAG006: "Finalize",
  DPX004_TAG009: "Checklist result for",
  DPX004_TAG010: "Section",
  DPX004_TAG011: "Question",
  DPX004_TAG012: "Answer",
};

export class GetUserInfo extends Operation<"DPXOPDOCDELIVERY.GET_USERINFO"> {
  protected override perform(): DocumentUser {
    return documentUtils().getUserInfo();
  }
}

/**
 * Translates at each request, not once when the module loads.
 */
export class GetDisplayTags extends Operation<"DPXOPDOCDELIVERY.GET_DISPLAY_TAGS"> {
  protected override perform(): Record<DisplayTag, string> {
    const texts = Object.entries(TEXTS).map(([tag, text]) => [tag, translate(tag, text)]);
    return Object.fromEntries(texts);
  }
}

export class GetTemplate extends Operation<"DPXOPDOCDELIVERY.GET_TEMPLATE"> {
  protected override perform({
    processId: ProcessId,
  }: Ask<"DPXOPDOCDELIVERY.GET_TEMPLATE">): PromiseLike<DocumentTemplate | false> {
    // The utilities spell their keys with capitals and requests don't, hence the renaming in the
    // parameter. The answer is false if there is no readable template, so callers have to check it
    // before they use `Template`.
    return documentUtils().getTemplate({ ProcessId });
  }
}

export class GetDocumentMetadata extends Operation<"DPXOPDOCDELIVERY.GET_DOCUMENT_METADATA"> {
  protected override perform({
    processId: ProcessId,
  }: Ask<"DPXOPDOCDELIVERY.GET_DOCUMENT_METADATA">): PromiseLike<DocumentMetadata> {
    return documentUtils().getDocumentMetaData({ ProcessId });
  }
}

export class GetDocumentData extends Operation<"DPXOPDOCDELIVERY.GET_DOCUMENT_DATA"> {
  protected override perform(request: Ask<"DPXOPDOCDELIVERY.GET_DOCUMENT_DATA">): PromiseLike<DocumentData> {
    // Passes on just the two ids. The `returnUrl` and `context` that a request may carry play no
    // part in what is read.
    return documentUtils().getDocumentData({ ProcessId: request.processId, RecordId: request.recordId });
  }
}

/** Describes an object. If the technician may not see it, it has no fields. */
export class DescribeObject extends Operation<"DPXOPDOCDELIVERY.DESCRIBE_OBJECT"> {
  protected override async perform({
    objectName,
  }: Ask<"DPXOPDOCDELIVERY.DESCRIBE_OBJECT">): Promise<Answer<"DPXOPDOCDELIVERY.DESCRIBE_OBJECT">> {
    // The lookup comes first, so that an unknown name is answered with an empty object and
    // `describeObject` is never called for it.
    return getIdForTable(objectName) ? describeObject({ objectName }) : {};
  }
}

/**
 * The strings below are the names under which the classes are registered, so renaming a class
 * doesn't rename its registration.
 */
const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxopdocdelivery.operations");
operations.Class("GetUserInfo", GetUserInfo);
operations.Class("GetDisplayTags", GetDisplayTags);
operations.Class("GetTemplate", GetTemplate);
operations.Class("GetDocumentMetadata", GetDocumentMetadata);
operations.Class("GetDocumentData", GetDocumentData);
operations.Class("DescribeObject", DescribeObject);
