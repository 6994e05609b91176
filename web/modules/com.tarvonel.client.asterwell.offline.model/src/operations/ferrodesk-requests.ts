/** Requests to Ferrodesk and to the explorer's own window. Nobody waits for an answer. */
import { KLOR } from "#lib/utils";
import { type Ask, Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { changeInFerrodesk } from "../ferrodesk.ts";

type Message = "ASTERWELL.SEND_EXTERNAL_MSG";
type Call = "ASTERWELL.EXECUTE_API";

export class SendExternalMessage extends Operation<Message> {
  protected override async perform({ appName, message }: Ask<Message>): Promise<boolean> {
    await Facade.createSendExternalRequest().execute({ appName, externalRequest: JSON.stringify(message) });
    return true;
  }

  protected override recover(): boolean {
    return false;
  }
}

/** Unlocks the records that a sync has updated, so that Ferrodesk's downloads may write them again. */
export class ExecuteAPI extends Operation<Call> {
  protected override async perform({ method, recordIds }: Ask<Call>): Promise<undefined> {
    if (method === "CLEARLOCKS") await changeInFerrodesk([{ method, recordIds }]);
    return undefined;
  }
}

/** Brings the explorer's window to the front. */
export class GetApplicationFocus extends Operation<"ASTERWELL.GET_APP_FOCUS"> {
  protected override async perform(): Promise<undefined> {
    await Facade.createApplicationFocusRequest().execute(undefined);
    return undefined;
  }

  protected override recover(): undefined {}
}

const operations = KLOR.Package("com.tarvonel.client.asterwell.offline.model.operations");
operations.Class("SendExternalMessage", SendExternalMessage);
operations.Class("ExecuteAPI", ExecuteAPI);
operations.Class("GetApplicationFocus", GetApplicationFocus);
