import { KLOR } from "#lib/utils";
import type { ServerReply } from "../api.ts";
import { RequestBase } from "../utils/request-base.ts";
import { askServer, type QueryReply, queryServer } from "../utils/requests.ts";

/** When the server's configuration was last changed: the value of the reply's first entry. */
export class GetLastConfigModified extends RequestBase<ServerReply> {
  trigger() {
    const data = { eventType: "SYNC", eventName: "SYNC_CONFIG_LMD" };
    return this.answerWith(() => askServer({ methodName: "MetaSyncRequest", data }));
  }
}

/** Records by a query in the CRM's own language. */
export class GetServerRecords extends RequestBase<QueryReply> {
  trigger({ query = "" }: { query?: string }) {
    return this.answerWith(() => queryServer(query));
  }
}

const plugins = KLOR.Package("com.tarvonel.client.sync.syncserviceplugin");
plugins.Class("GetLastConfigModified", GetLastConfigModified);
plugins.Class("GetServerRecords", GetServerRecords);
