import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { getConsole } from "../utils/colleagues.ts";
import { findProcessId } from "../utils/meta-data/processes.ts";

/** Starts a new record, given the server's id of its process. */
export class PlatformSpecifics extends BaseObject {
  async performAction({ id }: { id: string }): Promise<void> {
    const processId = await findProcessId(id);
    if (processId) getConsole()!.launchConsoleApp("dpxdelivery", { KLOR_processId: processId });
  }

  /** Calls back with the id that pages use for the process, or false if the device doesn't have it. */
  __getRealProcessId(sfProcessId: string, callback: (processId: string | false) => void): void {
    void findProcessId(sfProcessId).then((found) => callback(found ?? false));
  }
}

KLOR.Package("com.tarvonel.client.offline.sal.model.dpxcreateutils").Class("PlatformSpecifics", PlatformSpecifics);
