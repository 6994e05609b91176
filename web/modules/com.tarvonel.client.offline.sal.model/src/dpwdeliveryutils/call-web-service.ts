import { escapeMarkup, KLOR } from "#lib/utils";
import { isSoapAnswer, RPRuntimeMode, soapFaultOf, WSSoapRequest } from "#modules/com.tarvonel.client.sal/src/impl";
import { translateWords } from "#toolkit/core/texts";
import { Facade, type HttpCall, type ServiceRequestError } from "../nativeservice.ts";
import { getConsole } from "../utils/colleagues.ts";
import { currentIdOf } from "../utils/sync-data/open-records.ts";
import { syncEnds } from "../utils/sync-data/sync-end.ts";
import type { CustomStep } from "./custom-step.ts";
import { askWhoIsSignedIn, connectionLost, requireConnection } from "./org-session.ts";
import { sendChanges } from "./send-changes.ts";
import { failure } from "./step-failure.ts";
import type { StepValue } from "./step-values.ts";
import type { TappedStep } from "./tapped-step.ts";

/** Lets a web service of the org do something with the record, and fetches what it has changed if the step says so. */
export async function callWebService(custom: CustomStep, step: TappedStep, values: () => StepValue[]) {
  const { class_name: endPoint, method_name: methodName, perform_sync } = custom;
  await requireConnection();
  await sendChanges(step.getRoot().recordId);
  const { UserSessionId: sessionId } = (await askWhoIsSignedIn()) as { UserSessionId?: string };
  const envelope = new WSSoapRequest({ sessionId, endPoint })._getData(payload(step, values()), { methodName });
  const answer = await send({
    uri: new RPRuntimeMode().getApexSoapUrl(endPoint),
    method: "POST",
    headers: { SOAPAction: methodName, "Content-Type": "text/xml" },
    data: envelope,
  });
  if (!isSoapAnswer(answer)) throw connectionLost();
  if (perform_sync === "true") void fetchChanges();
  return answer;
}

/**
 * A running sync may have fetched changes before the service made its own, so another sync follows. It fetches prices,
 * too, since the service may have found the contract that covers the order.
 */
async function fetchChanges(): Promise<void> {
  await syncEnds();
  getConsole()?.getSyncImpl?.()?.performSync("AGGRESSIVE", undefined, { BRINGS_PRICES: true });
}

async function send(call: HttpCall): Promise<unknown> {
  try {
    return (await Facade.createHTTPRequest().execute(call)).data;
  } catch (error) {
    const refusal = refusalIn((error as ServiceRequestError).response?.data);
    throw failure(refusal ? escapeMarkup(refusal) : translateWords("Unable to make request"));
  }
}

/** Web services find each value by its name; the order of the members is part of their interface. */
function payload(step: TappedStep, values: StepValue[]): object {
  const { recordId, record } = step.getRoot();
  return {
    userId: "",
    groupId: "",
    profileId: "",
    fieldsToNull: "",
    stringMap: { key: "key", value1: currentIdOf(recordId), value: record?.attributes.type ?? "" },
    valueMap: values.map(({ name, value }) => ({ value, key: name, valueMap: "", values: "" })),
  };
}

/** Returns the service's own reason for the failure. */
function refusalIn(answer: unknown): string | undefined {
  const { ResponseBody } = (KLOR.toObject(answer) ?? {}) as { ResponseBody?: unknown };
  return soapFaultOf(ResponseBody);
}
