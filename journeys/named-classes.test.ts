/*
 * Reads the configuration that each kind of page has loaded, picks the quoted class names out of
 * it and looks each one up in the running page. Names without a class are collected, so a failure
 * lists them.
 */
import { it } from "vitest";
import { browser, org } from "./demonstration.ts";
import { Device } from "./device.ts";

it.concurrent.for(["tablet", "phone", "laptop", "explorer"] as const)(
  "the %s's page has each class that configuration and manifests name",
  async (kind, { expect, onTestFinished }) => {
    const device = new Device(browser, kind === "explorer" ? "laptop" : kind, org.address);
    // Registered before the start, so the device is thrown away even if starting or signing in
    // fails.
    onTestFinished(() => device.throwAway());
    await device.start();
    await device.signIn();
    if (kind === "explorer") await device.openOwnExplorer();
    await device.waitUntilRunning();
    const lacking = await device.page.evaluate(async () => {
      const files = performance.getEntriesByType("resource").map(({ name }) => name);
      // the build puts the manifests into it
      const configuration = await fetch(files.find((file) => file.endsWith("-config.json"))!);
      // ids are written small, but for those of events, such as "com.tarvonel.client.onDataChange"
      const classes = /(?<=")com\.[\w.]+\.(?!on[A-Z])\w*[A-Z]\w*(?=")/g;
      // Without a single match this throws, so an empty configuration can't pass.
      return (await configuration.text()).match(classes)!.filter((name) => !KLOR.getClass(name, true));
    });
    expect(lacking).toEqual([]);
  },
);
