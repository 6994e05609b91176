/**
 * The explorer uses the application's requests to the device. They are published here under the names that an office's own code
 * uses.
 */
import { KLOR } from "#lib/utils";
import * as requests from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { Command } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/abstract-client";
import { creatorOf } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/facade";
import { declareRequests } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/plain-request";
import "./sql-request.ts"; // before the classes are published below

/** Opens an address in the program that handles it. */
class CustomURLRequest extends requests.ServiceRequest<{ uri?: string; url?: string }> {
  override _commandFor({ uri, url }: { uri?: string; url?: string }): Command {
    return { type: "BROWSER", parameters: { link: uri || url || "" } };
  }
}

declareRequests({ CustomURLRequest });

declare module "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice/facade" {
  interface ServiceRequests {
    CustomURLRequest: CustomURLRequest;
  }
}

const names = KLOR.Package("com.tarvonel.client.asterwell.offline.sal.model.nativeservice");

export class Facade extends requests.Facade {
  protected static override readonly __package = names.name;
  static readonly createCustomURLRequest = creatorOf("CustomURLRequest");
}

const isRequest = (member: unknown) =>
  typeof member === "function" && member.prototype instanceof requests.ServiceRequest;
const all = Object.entries(KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice"));
Object.assign(names, Object.fromEntries(all.filter(([, member]) => isRequest(member))));
names["ServiceRequest"] = requests.ServiceRequest;
names["ServiceRequestEvent"] = requests.ServiceRequestEvent;
names.Class("AbstractClient", requests.AbstractClient);
names.Class("Facade", Facade);
names.Class("File", requests.File);
