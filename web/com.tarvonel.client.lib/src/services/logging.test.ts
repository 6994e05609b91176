import { beforeEach, describe, expect, it, vi } from "vitest";
import { AbstractLogTarget, type LoggingPreferences, type LogLine } from "#lib/services";
import { KLOR } from "#lib/utils";

const written: string[] = [];
const service = KLOR.getLoggingService();
const tests = KLOR.Package("com.tarvonel.client.test.logging");

class Target extends AbstractLogTarget {
  override log(message: unknown, { type, source }: LogLine): void {
    written.push(`${this.targetName} ${source} ${type} ${this.textOf(message)}`);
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

  it("asks targets of plain members too where no configuration names a level", () => {
    tests.Class("Plain", AbstractLogTarget, {
      isDefaultTarget: true,
      defaultLogLevel: "INFO",
      log: (message: unknown) => void written.push(`plain ${message}`),
    });
    const plain = { "class-name": "com.tarvonel.client.test.logging.Plain", options: { isBrief: false } };
    service.setTargetSettings({ targets: { plain } });
    service.getLogger("VIEW").debug("1");
    service.getLogger("VIEW").info("2");
    expect(written).toEqual(["plain 2"]);
  });

  it("does without targets that can't be made", () => {
    class Unmade extends Target {
      override targetName = this.failed();
      failed(): never {
        throw new Error("no storage");
      }
    }
    tests.Class("Unmade", Unmade);
    vi.spyOn(console, "error").mockImplementation(() => {});
    const unmade = { "class-name": "com.tarvonel.client.test.logging.Unmade" };
    const nameless = {} as typeof definition;
    service.setTargetSettings({
      targets: { unmade, nameless, file: definition },
      loggers: { DEFAULT: { file: "ERROR" } },
    });
    service.getLogger("VIEW").error("1");
    expect(written).toEqual(["file VIEW ERROR 1"]);
  });

  it("never fails its caller, and does not log without end about itself", () => {
    class Broken extends Target {
      override log(message: unknown, line: LogLine): void {
        super.log(message, line);
        service.getLogger("BROKEN").error("no way to the container");
        throw new Error("no container");
      }
    }
    tests.Class("Broken", Broken);
    vi.spyOn(console, "error").mockImplementation(() => {});
    const broken = { "class-name": "com.tarvonel.client.test.logging.Broken" };
    service.setTargetSettings({
      targets: { broken, file: definition },
      loggers: { DEFAULT: { broken: "ERROR", file: "ERROR" } },
    });
    const endless = { toString: () => "endless", self: {} };
    endless.self = endless;
    const fromFirefox = Object.assign(new Error("no such table"), { stack: "read@framework.js:12:3" });
    const messages = [{ status: 500 }, Object.create(null), endless, fromFirefox];
    for (const message of messages) service.getLogger("SYNC").error(message);
    expect(written.filter((line) => line.startsWith("file SYNC"))).toEqual([
      'file SYNC ERROR {"status":500}',
      "file SYNC ERROR {}",
      "file SYNC ERROR endless",
      "file SYNC ERROR Error: no such table\nread@framework.js:12:3",
    ]);
    expect(written.filter((line) => line.startsWith("broken"))).toHaveLength(4);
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
