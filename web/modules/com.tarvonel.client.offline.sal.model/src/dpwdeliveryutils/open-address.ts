import { withParameters } from "#lib/utils";
import { translateWords } from "#toolkit/core/texts";
import { Facade } from "../nativeservice.ts";
import { openLink } from "../utils/open-link.ts";
import type { CustomStep } from "./custom-step.ts";
import { askWhoIsSignedIn, requireConnection } from "./org-session.ts";
import { sendChanges } from "./send-changes.ts";
import { failure } from "./step-failure.ts";
import type { StepValue } from "./step-values.ts";
import type { TappedStep } from "./tapped-step.ts";

/** Opens an address in the device's browser. One that begins with a slash belongs to the org. */
export async function openAddress({ customUrl }: CustomStep, step: TappedStep, values: () => StepValue[]) {
  const address = customUrl.startsWith("/") ? `${await findOrg(step)}${customUrl}` : customUrl;
  const pairs = values().map(({ name, value }) => `${encodeURIComponent(name)}=${encodeURIComponent(value)}`);
  try {
    await openLink(withParameters(address, pairs.join("&")));
  } catch (reason) {
    throw failure(translateWords((reason as Error).message), "INFO");
  }
}

async function findOrg(step: TappedStep): Promise<string> {
  await requireConnection();
  await sendChanges(step.getRoot().recordId);
  try {
    await askWhoIsSignedIn();
    const { data } = await Facade.createLoginInfoRequest().execute();
    return data.InstanceURL || "";
  } catch {
    throw failure(translateWords("Could not determine destination."), "INFO");
  }
}
