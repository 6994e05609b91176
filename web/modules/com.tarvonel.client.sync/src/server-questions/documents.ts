import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import type { Row } from "#modules/com.tarvonel.client.offline.sal.model/src/tables";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { nameWithEnding } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/product-document-file";
import { storedFileName } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/files/stored-file-name";
import { containing, queryLiteral } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query-literal";
import { selectFrom } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/statements";
import { RequestBase } from "../utils/request-base.ts";
import { askDevice, type QueryReply, queryServer } from "../utils/requests.ts";

/** The documents whose keywords name a product. */
export class GetProductDocuments extends RequestBase<QueryReply> {
  trigger({ productName = "" }: { productName?: string }) {
    return this.answerWith(() =>
      queryServer(
        `SELECT Id, Name, Description, Keywords, Type, BodyLength FROM Document WHERE Keywords LIKE ${containing(productName)}`,
      ),
    );
  }
}

/** The files of a product whose name holds a word, such as "Manual". */
export class GetProductManual extends RequestBase<QueryReply> {
  trigger({ parentId = "", searchText = "" }: { parentId?: string; searchText?: string }) {
    return this.answerWith(() =>
      queryServer(
        `SELECT BodyLength, Description, Id, Name, ParentId FROM Attachment WHERE ParentId = ${queryLiteral(parentId)} AND Name LIKE ${containing(searchText)}`,
      ),
    );
  }
}

export interface WantedDocument {
  Id: string;
  Name: string;
  /** The object that holds it. */
  docType: "Document" | "Attachment";
}

const TABLE = "Product_Troubleshoot_Documents";

/**
 * Brings a document to the device, where it can be read without a connection. The file of a listed document gets the name under
 * which it is looked for.
 */
export class DownloadDocumentOnDemand extends RequestBase {
  trigger({ Id, Name, docType }: WantedDocument) {
    return this.answerWith(async () => {
      // fails in a hotel's network, whose log-in page would otherwise be stored as the document
      await queryServer(`SELECT Id FROM ${docType} WHERE Id = ${queryLiteral(Id)}`);
      const [listed] = await execQuery<Row<typeof TABLE>>({ query: selectFrom(TABLE, { Id }) });
      await askDevice({
        type: "Download",
        sourceObject: docType,
        recordId: Id,
        file: storedFileName(Id, listed ? nameWithEnding(listed) : Name),
        isTroubleshootDocumentDownload: true,
      });
      const query = sql`UPDATE Product_Troubleshoot_Documents SET online = 'false' WHERE Id = ${Id}`;
      return { isSuccess: true, data: await askDevice({ query }) };
    });
  }
}

const plugins = KLOR.Package("com.tarvonel.client.sync.syncserviceplugin");
plugins.Class("GetProductDocuments", GetProductDocuments);
plugins.Class("GetProductManual", GetProductManual);
plugins.Class("DownloadDocumentOnDemand", DownloadDocumentOnDemand);
