/** The documents and manuals of a product. They are found on the server, listed on the device, and downloaded one by one. */

import { KLOR, type Outcome } from "#lib/utils";
import { joined, type Sql, sql, sqlName } from "#lib/utils/sql";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { findConnection, getSyncManager } from "../utils/colleagues.ts";
import { execQuery, runAsOne } from "../utils/query.ts";
import { deleteFrom, insertIfNotUpdated, update } from "../utils/statements.ts";
import { literally, matchesPattern } from "../utils/text-patterns.ts";
import type { Failure, ProductDocument } from "./requests.ts";
import { answerOf } from "./server.ts";

/**
 * Both requests have the same ask and answer types, so one base class can serve them.
 */
type Search = "TROUBLESHOOTDELIVERY.GET_PRODUCT_DOCUMENTS" | "TROUBLESHOOTDELIVERY.GET_PRODUCT_MANUAL";
type All = "TROUBLESHOOTDELIVERY.GET_ALL_DOCUMENTS";
type Download = "TROUBLESHOOTDELIVERY.DOWNLOAD_DOCUMENT_ON_DEMAND";

const TABLE = "Product_Troubleshoot_Documents";
/**
 * Given before anything is asked of the server. The flag sets being offline apart from a refusal,
 * which carries false.
 */
const OFFLINE: Failure = { isSuccess: false, isConnectivityError: true };

/**
 * A missing list and an empty one mean different things: the first is reported as a failure, the
 * second as a search that found nothing.
 */
interface Found {
  records?: (Record<string, unknown> & { attributes?: { type: string; url: string } })[];
}

/**
 * Subclasses only name the kind of document and send the request. The shared part turns the answer
 * into rows, and the documents themselves are not returned: GetAllDocuments reads them from the
 * table afterwards.
 */
abstract class FindDocuments extends Operation<Search> {
  protected abstract readonly docType: ProductDocument["docType"];

  protected abstract find(request: Ask<Search>): Outcome<{ isSuccess: true; data: Found }>;

  protected override async perform(request: Ask<Search>): Promise<Answer<Search>> {
    // Comes first because the subclasses take the sync manager for granted when they send the
    // request.
    if (!(await findConnection())) return OFFLINE;
    const answer = await answerOf(this.find(request));
    // The flag stands after the spread, so it replaces one that the server's failure might
    // contain.
    if (!answer.isSuccess) return { ...answer, isConnectivityError: false };
    const { records } = answer.data;
    if (!records) return { isSuccess: false, isConnectivityError: false };
    // Each row gets the product that was asked about, not a value from the record, since
    // GetAllDocuments looks rows up by it.
    const statements = records.flatMap((record) => listing(documentOf(record, this.docType, request.parentId)));
    // The statements of all records run together, because those of one document depend on each
    // other. An empty result leaves the table alone.
    if (statements.length > 0) await runAsOne(statements);
    return { isSuccess: true };
  }

  protected override recover(error: unknown): Answer<Search> {
    return { isSuccess: false, isConnectivityError: false, error };
  }
}

export class GetProductDocuments extends FindDocuments {
  protected override readonly docType = "TROUBLESHOOTING_DOCUMENT";

  protected override find(data: Ask<Search>) {
    return getSyncManager()!.getProductDocuments({ data });
  }
}

export class GetProductManual extends FindDocuments {
  protected override readonly docType = "TROUBLESHOOTING_PRODUCT_MANUAL";

  protected override find(data: Ask<Search>) {
    return getSyncManager()!.getProductManual({ data });
  }
}

export class GetAllDocuments extends Operation<All> {
  /**
   * A document on the device may be about several products. Its row names only the last one, but its keywords name them
   * all.
   */
  protected override perform({ parentId, productName, offlineRecordsOnly }: Ask<All>): Outcome<ProductDocument[]> {
    const helpsHere = [sql`parentId = ${parentId}`];
    // An empty name is left out, as its pattern "%%" would fit any keywords.
    if (productName) {
      const isNamed = matchesPattern(sql`Keywords`, `%${literally(productName)}%`);
      // This needs no parentheses of its own, since AND binds more tightly than OR in SQL. It lets
      // in documents of other products only if they are on the device.
      helpsHere.push(sql`online = 'false' AND ${isNamed}`);
    }
    const isListed = offlineRecordsOnly ? sql`AND online = 'false'` : sql``;
    // The parentheses make the last condition hold for both alternatives. For product P1 named
    // "Pump" with offlineRecordsOnly, a row must belong to P1 or have "Pump" in its keywords, and
    // be on the device in either case.
    const query = sql`SELECT * FROM ${sqlName(TABLE)} WHERE (${joined(helpsHere, " OR ")}) ${isListed}
      ORDER BY docType, Id`;
    return execQuery<ProductDocument>({ query });
  }

  protected override recover(error: unknown): Failure {
    return { isSuccess: false, error };
  }
}

export class DownloadDocumentOnDemand extends Operation<Download> {
  protected override async perform(request: Ask<Download>): Promise<Answer<Download>> {
    if (!(await findConnection())) return OFFLINE;
    return answerOf(getSyncManager()!.downloadDocumentOnDemand({ data: request }));
  }

  protected override recover(error: unknown): Failure {
    return { isSuccess: false, error };
  }
}

/** Adds a document to the list. If it is on the device already, it keeps its name, which is needed to find its file. */
function listing(document: ProductDocument): Sql[] {
  const { Id, parentId, Keywords } = document;
  // The order matters. A row with online "true" is deleted, the update then finds nothing, and the
  // insert adds the new row. A row with online "false" outlasts the delete, gets the new parentId
  // and Keywords from the update, and the insert must then add nothing.
  return [
    deleteFrom(TABLE, { Id, online: "true" }),
    update(TABLE, { parentId, Keywords }, { Id }),
    insertIfNotUpdated(TABLE, document),
  ];
}

function documentOf(
  record: NonNullable<Found["records"]>[number],
  docType: ProductDocument["docType"],
  parentId: string,
): ProductDocument {
  // Null and undefined become an empty text, but 0 becomes "0" and a length of 2048 becomes
  // "2048".
  const text = (name: string) => String(record[name] ?? "");
  return {
    Id: text("Id"),
    Name: text("Name"),
    Description: text("Description"),
    Keywords: text("Keywords"),
    Type: text("Type"),
    BodyLength: text("BodyLength"),
    attType: (record.attributes?.type ?? "") as ProductDocument["attType"],
    attUrl: record.attributes?.url ?? "",
    docType,
    online: "true",
    parentId,
  };
}

/**
 * The file with the conversations adds its classes to a package of the same name, so class names
 * must differ between the two.
 */
const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.troubleshootdelivery.operations");
operations.Class("GetProductDocuments", GetProductDocuments);
operations.Class("GetProductManual", GetProductManual);
operations.Class("GetAllDocuments", GetAllDocuments);
operations.Class("DownloadDocumentOnDemand", DownloadDocumentOnDemand);
