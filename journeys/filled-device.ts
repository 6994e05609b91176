import type { Browser } from "playwright-core";
import { type Org, startOrg } from "#org/org";
import { openBrowser } from "./browser.ts";
import { Device } from "./device.ts";

/** A device of the demonstration's technician after its first sync, with the org behind it. */
export class FilledDevice {
  private constructor(
    readonly org: Org,
    readonly browser: Browser,
    readonly device: Device,
  ) {}

  static async start(form: "tablet" | "phone" | "laptop" = "tablet"): Promise<FilledDevice> {
    const [org, browser] = await Promise.all([startOrg(), openBrowser()]);
    const device = new Device(browser, form, org.address);
    await device.start();
    await device.signIn();
    await device.waitUntilReady();
    return new FilledDevice(org, browser, device);
  }

  async throwAway(): Promise<void> {
    await this.device.throwAway();
    await this.browser.close();
    await this.org.stop();
  }
}
