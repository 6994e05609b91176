/** The processes that make new records. */
import { KLOR } from "#lib/utils";
import { type Answer, type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { type CreateProcess, Utils } from "../dpxcreateutils/utils.ts";
import { findProcessId } from "../utils/meta-data/processes.ts";

declare module "#modules/com.tarvonel.client.mvc/src/api" {
  interface Requests {
    /** False if they can't be read. */
    "DPXCREATEDELIVERY.GET_CREATE_PROCESSES_INFO": { ask: object; answer: CreateProcess[] | false };
    /** The id that pages use for the process of a row, or false if the device doesn't have it. */
    "DPXCREATEDELIVERY.GET_PROCESS_ID": {
      ask: { record: { data: { id?: unknown } } };
      answer: string | false;
    };
  }
}

export class GetCreateProcessInfo extends Operation<"DPXCREATEDELIVERY.GET_CREATE_PROCESSES_INFO"> {
  protected override perform(): PromiseLike<CreateProcess[] | false> {
    return new Utils().getCreateProcessInfo();
  }
}

type GetId = "DPXCREATEDELIVERY.GET_PROCESS_ID";

export class GetProcessId extends Operation<GetId> {
  protected override async perform({ record }: Ask<GetId>): Promise<Answer<GetId>> {
    return (await findProcessId(String(record.data.id))) ?? false;
  }
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxcreatedelivery.operations");
operations.Class("GetCreateProcessInfo", GetCreateProcessInfo);
operations.Class("GetProcessId", GetProcessId);
