import { KLOR, type Outcome } from "#lib/utils";
import {
  Facade,
  type ServiceRequestError,
  type ServiceRequests,
  type Statement,
} from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import {
  BUSY,
  FOREIGN_NETWORK,
  isOverloaded,
  refusalIn,
} from "#modules/com.tarvonel.client.offline.sal.model/src/utils/refusal-in";
import { translateWords } from "#toolkit/core/texts";
import { RequestBase } from "./request-base.ts";

const DATA = "/services/data/v35.0";

export interface ServerCall {
  /** A method of the product's own service, such as "DataSyncRequest". */
  methodName?: string;
  /** A path of the CRM's own interfaces, in place of the method's. */
  uri?: string;
  method?: string;
  data?: object;
  protocol?: "APEXREST";
}

/** One exchange with the server. */
export class ServerRequest<Reply = unknown> extends RequestBase<Reply> {
  execute({ methodName, uri, method = "POST", data = {} }: ServerCall): Outcome<{ isSuccess: true; data: Reply }> {
    const path = uri ?? `/services/apexrest/${KLOR.OrgNamespace}/klor/MobServiceIntf/${methodName}`;
    return this.answerWith(() => answerOf(Facade.createHTTPRequest().execute<Reply>({ uri: path, method, data })));
  }
}

type NativeRequestType = {
  [Name in keyof ServiceRequests]: Name extends `${infer Type}Request` ? Type : never;
}[keyof ServiceRequests];

/** One request to the device: a statement on the local database, unless told otherwise. */
export class SQLRequest<Reply = unknown> extends RequestBase<Reply> {
  execute({
    type = "SQL",
    ...parameters
  }: { type?: NativeRequestType } & Record<string, unknown>): Outcome<{ isSuccess: true; data: Reply }> {
    return this.answerWith(() => {
      const request = Facade.createRequest(`${type}Request`) as unknown as {
        execute(parameters: object): PromiseLike<{ data: Reply }>;
      };
      return answerOf(request.execute(parameters));
    });
  }
}

/** Returns the server's reply, or throws its failure. */
export async function askServer<Reply>(call: ServerCall): Promise<Reply> {
  const { data } = await new ServerRequest<Reply>().execute(call);
  if (typeof data === "string") throw translateWords(FOREIGN_NETWORK);
  const refusal = refusalIn(data);
  if (refusal) throw refusal;
  return data;
}

type DeviceQuestion = Statement | ({ type: Exclude<NativeRequestType, "SQL"> } & Record<string, unknown>);

/** Returns the device's answer, or throws its failure. */
export async function askDevice<Reply>(parameters: DeviceQuestion): Promise<Reply> {
  return (await new SQLRequest<Reply>().execute({ ...parameters })).data;
}

/** The CRM's reply to a query in its own language. */
export interface QueryReply<Row = Record<string, unknown>> {
  done: boolean;
  /** How many records there are, even if the query only counts them. */
  totalSize: number;
  nextRecordsUrl?: string;
  records: (Row & { attributes?: { type: string; url: string } })[];
}

/**
 * Asks the server for records. "queryAll" also finds deleted ones. The server answers page by page, but the returned reply
 * holds all records.
 */
export async function queryServer<Row>(
  query: string,
  resource: "query" | "queryAll" = "query",
): Promise<QueryReply<Row>> {
  const ask = (uri: string) => askServer<QueryReply<Row>>({ uri, method: "GET" });
  const reply = await ask(`${DATA}/${resource}?q=${encodeURIComponent(query)}`);
  while (reply.nextRecordsUrl) {
    const { done, nextRecordsUrl, records } = await ask(reply.nextRecordsUrl);
    Object.assign(reply, { done, nextRecordsUrl, records: [...reply.records, ...records] });
  }
  return reply;
}

/** Returns the reply, or throws the reason that the container gave. */
async function answerOf<Reply>(work: PromiseLike<{ data: Reply }>): Promise<Reply> {
  try {
    return (await work).data;
  } catch (error) {
    const reason = (error as ServiceRequestError).response?.data ?? error;
    throw isOverloaded(reason) ? translateWords(BUSY) : reason;
  }
}

const plugins = KLOR.Package("com.tarvonel.client.sync.syncserviceplugin");
plugins.Class("ServerRequest", ServerRequest);
plugins.Class("SQLRequest", SQLRequest);
