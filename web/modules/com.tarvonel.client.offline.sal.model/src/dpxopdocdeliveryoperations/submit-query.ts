import { KLOR } from "#lib/utils";
import { sqlName } from "#lib/utils/sql";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { documentUtils } from "../dpxopdocdeliveryutils.ts";

/** Selects a template's picture from the device's list of them. */
interface ImageQuery {
  api: string;
  /** Column names, separated by commas. */
  fields: string;
  condition?: string;
}

/** Finds the pictures of templates. As an operation, this does nothing: documents call `_performInternal` directly. */
export class SubmitQuery extends Operation {
  override performAsync(): void {}

  _performInternal(
    { queryConfig }: { queryConfig: ImageQuery },
    callback: (path?: string) => void,
    context?: unknown,
  ): void {
    const { api, fields, condition } = queryConfig;
    const Query = `SELECT ${fields} FROM ${sqlName(api)}${condition ? ` WHERE ${condition}` : ""}`;
    documentUtils().submitQuery({ Query }, (path) => callback.call(context, path));
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxopdocdelivery.operations").Class("SubmitQuery", SubmitQuery);
