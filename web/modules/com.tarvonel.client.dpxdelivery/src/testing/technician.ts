import { ExtensionRunner } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { MessageOptions } from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";
import type { SyncType } from "#modules/com.tarvonel.client.sync/src/api";
import { SyncDevice } from "#modules/com.tarvonel.client.sync/src/testing/sync-device";
import type { Org } from "#org/org";
import { DeliveryEngineImpl } from "../engine.ts";
import { loadModules } from "./modules.ts";
import { OpenPage } from "./open-page.ts";

/** Works with the org's configured transactions on a device without a screen. */
export class Technician {
  /** The messages that the device has shown since the test last removed them. */
  messages: MessageOptions[] = [];

  private constructor(readonly device: SyncDevice) {}

  /** Signs in, and waits for the first sync. */
  static async start(org: Org, username?: string, device?: string): Promise<Technician> {
    loadModules();
    const technician = new Technician(await SyncDevice.start(org, username, device));
    technician.#listen();
    await technician.device.open();
    await ExtensionRunner.run(technician, "com.tarvonel.client.onFrameworkLoad"); // as the page does when its data are there
    return technician;
  }

  /** The power goes and comes back, and the application starts again. */
  async restart(): Promise<void> {
    await this.#losePower();
    this.device.restart();
    this.#listen();
    await ExtensionRunner.run(this, "com.tarvonel.client.onFrameworkLoad");
    await this.device.open();
  }

  async stop(): Promise<void> {
    await this.#losePower();
    this.device.stop();
  }

  async #losePower(): Promise<void> {
    await this.device.losePower();
    for (const engine of [...DeliveryEngineImpl.engines]) engine.destroy();
  }

  /** Waits for syncs started by saves, then syncs. Returns whether everything has reached the org. */
  async sync(type: SyncType = "ONECALLSYNC"): Promise<boolean> {
    const { application, manager } = this.device;
    while (manager.getIsRunning()) await this.device.hears("SYNC_STOPPED");
    const isCompleted = new Promise<boolean>((resolve) => {
      application.bind("SYNC_COMPLETED", () => resolve(true));
      application.bind("SYNC_FAILED", () => resolve(false));
    });
    manager.startSync({ type });
    return isCompleted;
  }

  /** Queries the org's current data. */
  async askOrg(q: string): Promise<Record<string, unknown>[]> {
    const records = await this.device.technician.query<Record<string, unknown>>(q);
    return records.map(({ attributes: _, ...values }) => values);
  }

  open(processId: string, recordId?: string, additionalInfo?: object): Promise<OpenPage> {
    return new OpenPage().open(processId, recordId, additionalInfo);
  }

  /** Closes the message that is shown. */
  confirm(button = "ok"): void {
    this.messages.shift()?.handler?.(button);
  }

  #listen(): void {
    const showMessage = (message: MessageOptions) => void this.messages.push(message);
    const ui = { showMessage, showQuickMessage() {}, changeApplicationState() {}, notifyApplicationError() {} };
    Object.assign(this.device.application, {
      setApplicationStateHandler() {},
      setApplicationErrorHandler() {},
      getApplicationStateHandler: () => ui,
      getApplicationErrorHandler: () => ui,
      getApplicationMessageUIHandler: () => ui,
      getApplicationQuickMessageHandler: () => ui,
    });
    KLOR.getClient().addApplicationParameter("client-type", "mobile");
  }
}
