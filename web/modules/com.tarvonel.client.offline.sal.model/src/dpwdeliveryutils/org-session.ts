/** What a custom step needs before it goes to the org: a connection, and a session that has not run out. */
import { KLOR } from "#lib/utils";
import { translateWizard } from "#toolkit/core/texts";
import { Facade, hasConnection, NO_DELAY } from "../nativeservice.ts";
import type { UserInfo } from "../utils/colleagues.ts";
import { failure, type StepFailure } from "./step-failure.ts";

export async function requireConnection(): Promise<void> {
  if (!(await hasConnection(NO_DELAY))) throw connectionLost();
}

export function connectionLost(): StepFailure {
  const text = "Internet connectivity lost. Please retry when connectivity is available.";
  return failure(translateWizard("IPAD018_TAG031", text), "INFO");
}

/** Asks the org who is signed in. The container renews the session on the way if necessary. */
export async function askWhoIsSignedIn(): Promise<UserInfo> {
  const { data, status } = await Facade.createHTTPRequest().execute<UserInfo>({
    uri: `/services/apexrest/${KLOR.OrgNamespace}/klor/MobServiceIntf/getUserInfo`,
    method: "POST",
    data: {},
  });
  if (status !== 200) throw new Error(`The org answers ${status} to who is signed in`);
  return data;
}
