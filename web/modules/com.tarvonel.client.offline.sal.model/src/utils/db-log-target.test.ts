/*
 * Checks that a log target set up through the logging service stores its lines in the table named
 * in its options, and that logging without a database client doesn't throw. A fresh device per
 * test keeps the rows of one test out of the next.
 */
import { afterEach, beforeEach, expect, it } from "vitest";
import { KLOR } from "#lib/utils";
import { TestDevice } from "../testing/device.ts";
import "../utils.ts";

let device: TestDevice;

beforeEach(async () => {
  device = await TestDevice.start();
});

afterEach(() => {
  KLOR.getLoggingService().setTargetSettings({});
  device.stop();
});

it("writes log lines into a table of their own, and keeps calm when there is no way to the database", () => {
  const target = {
    "class-name": "com.tarvonel.client.offline.sal.model.utils.DBLogTarget",
    options: { tableName: "Diary" },
  };
  KLOR.getLoggingService().setTargetSettings({ targets: { diary: target }, loggers: { DEFAULT: { diary: "INFO" } } });
  const logger = KLOR.getLoggingService().getLogger("TEST");
  logger.info("It's Ann's first line");
  logger.error("another one");

  // The client is missing for one call only: "lost" must neither throw nor appear among the two
  // rows expected below.
  const container = KLOR.Package("com.tarvonel.client.nativeservice");
  const client = container["Client"];
  container["Client"] = undefined;
  logger.error("lost");
  container["Client"] = client;
  expect(device.read("SELECT level, text FROM Diary")).toEqual([
    { level: "INFO", text: "It's Ann's first line" },
    { level: "ERROR", text: "another one" },
  ]);
});
