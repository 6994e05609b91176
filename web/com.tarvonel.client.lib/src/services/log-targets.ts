import { BaseObject } from "#lib/api/object";
import { LoggingService, type LogLevel } from "#lib/services/logging";
import { KLOR } from "#lib/utils";

export interface LogTargetOptions {
  targetName?: string;
  [option: string]: unknown;
}

/** The details of a log line, apart from its message. */
export interface LogLine {
  type: LogLevel;
  source: string;
  timeStamp: string;
}

/** Writes log lines somewhere. A target is registered as soon as it is created. */
export class AbstractLogTarget extends BaseObject {
  targetName: string;
  /** Whether the target gets lines if the configuration names no targets. */
  isDefaultTarget = false;
  defaultLogLevel: LogLevel = "ERROR";

  constructor({ targetName = "" }: LogTargetOptions = {}) {
    super();
    this.targetName = targetName;
    LoggingService.registerTarget(this);
  }

  log(_message: unknown, _line: LogLine): void {}

  /** Writes errors with their stack and causes, other objects as JSON. */
  protected textOf(message: unknown): string {
    if (message instanceof Error) {
      const { stack = "" } = message;
      // some browsers leave the message out of the stack
      const text = stack.includes(message.message) ? stack : `${message}\n${stack}`;
      return message.cause ? `${text}\nCaused by ${this.textOf(message.cause)}` : text;
    }
    try {
      if (typeof message === "object" && message) return JSON.stringify(message);
    } catch {
      // an object that contains itself has no JSON
    }
    return String(message);
  }

  /** The line as people read it. */
  protected lineOf(message: unknown, { timeStamp, source }: LogLine): string {
    return `${timeStamp}: ${source} ${this.textOf(message)}`;
  }
}

export class BrowserConsoleLogTarget extends AbstractLogTarget {
  override isDefaultTarget = true;
  override defaultLogLevel: LogLevel = "DEBUG";

  constructor(options: LogTargetOptions = { targetName: "Browser" }) {
    super(options);
  }

  override log(message: unknown, line: LogLine): void {
    console[consoleChannel(line.type)](this.lineOf(message, line));
  }
}

/** Shows each line in a modal alert, for a device that has no console. */
export class AlertLogTarget extends AbstractLogTarget {
  override log(message: unknown, line: LogLine): void {
    alert(`${line.type}: ${this.lineOf(message, line)}`);
  }
}

function consoleChannel(type: LogLevel): "info" | "error" | "warn" | "debug" | "log" {
  switch (type) {
    case "INFO":
    case "CRITICAL":
      return "info";
    case "ERROR":
      return "error";
    case "WARNING":
      return "warn";
    case "DEBUG":
      return "debug";
    default:
      return "log";
  }
}

const services = KLOR.Package("com.tarvonel.client.lib.services");
services.Class("AbstractLogTarget", AbstractLogTarget);
services.Class("BrowserConsoleLogTarget", BrowserConsoleLogTarget);
services.Class("AlertLogTarget", AlertLogTarget);

// Until the configuration names its own targets, everything goes to the console.
new BrowserConsoleLogTarget();
