import { beforeEach, describe, expect, it } from "vitest";
import { AbstractLogTarget, type LoggingPreferences, type LogLine } from "#lib/services";
import { KLOR } from "#lib/utils";

const written: string[] = [];
const service = KLOR.getLoggingService();
const tests = KLOR.Package("com.tarvonel.client.test.logging");

class Target extends AbstractLogTarget {
  override log(message: unknown, { type, source }: LogLine): void {
    written.push(`${this.targetName} ${source} ${type} ${message}`);
  }
}

const definition = { "class-name": "com.tarvonel.client.test.logging.Target" };

beforeEach(() => void written.splice(0));

describe("logging", () => {
  it("writes what the level of a target admits, the source's own level first", () => {
    tests.Class("Target", Target);
    const early = service.getLogger("SYNC");
    service.setTargetSettings({
      targets: { file: definition, screen: definition },
      loggers: { DEFAULT: { file: "WARNING", screen: "NONE", missing: "DEBUG" }, SYNC: { screen: "DEBUG" } },
    });
    for (const logger of [early, service.getLogger("VIEW")]) {
      logger.debug("1");
      logger.warn("2");
      logger.critical("3");
    }
    expect(written).toEqual([
      "screen SYNC DEBUG 1",
      "file SYNC WARNING 2",
      "screen SYNC WARNING 2",
      "file SYNC CRITICAL 3",
      "screen SYNC CRITICAL 3",
      "file VIEW WARNING 2",
      "file VIEW CRITICAL 3",
    ]);
  });

  it("makes a target as soon as its class has loaded", async () => {
    const preferences: LoggingPreferences = {
      targets: { late: { "class-name": "com.tarvonel.client.test.logging.Late" } },
      loggers: { DEFAULT: { late: "ERROR" } },
    };
    service.setTargetSettings(preferences);
    service.getLogger("SYNC").error("lost");
    tests.Class("Late", class extends Target {});
    service.generateMissingLogTargets();
    service.getLogger("SYNC").error("kept");
    expect(written).toEqual(["late SYNC ERROR kept"]);
  });
});
