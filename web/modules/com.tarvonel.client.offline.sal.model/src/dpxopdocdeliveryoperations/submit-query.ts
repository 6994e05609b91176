import { KLOR } from "#lib/utils";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import type { ImageQuery } from "../dpxopdocdeliveryutils/document-images.ts";
import { DocumentUtils } from "../dpxopdocdeliveryutils.ts";

/** Finds the pictures of templates. Whoever fills a document asks it directly; as an operation it does nothing. */
export class SubmitQuery extends Operation {
  override performAsync(): void {}

  _performInternal(
    { queryConfig }: { queryConfig: ImageQuery },
    callback: (path?: string) => void,
    context?: unknown,
  ): void {
    void new DocumentUtils().submitQuery(queryConfig).then((path) => callback.call(context, path));
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxopdocdelivery.operations").Class("SubmitQuery", SubmitQuery);
