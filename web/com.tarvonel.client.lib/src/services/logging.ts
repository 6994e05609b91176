import { BaseObject } from "#lib/api/object";
import type { AbstractLogTarget, LogLine, LogTargetOptions } from "#lib/services/log-targets";
import { KLOR } from "#lib/utils";

/** The levels, with the most detailed first. A target that writes one level also writes all levels with a lower number. */
const RANKS = { DEBUG: 5, INFO: 4, WARNING: 3, ERROR: 2, CRITICAL: 1, NONE: 0 } as const;
const DEFAULT_SOURCE = "KLORCONSOLECORE";

export type LogLevel = keyof typeof RANKS;

/** A level for each target, by the target's name. */
export type LoggerSettings = Record<string, string>;

/** The value of the application parameter "klor-logging-preferences". */
export interface LoggingPreferences {
  targets?: Record<string, LogTargetDefinition>;
  /** Settings by source name. Those of "DEFAULT" apply to every source without its own. */
  loggers?: Record<string, LoggerSettings>;
}

export interface LogTargetDefinition {
  "class-name": string;
  options?: LogTargetOptions;
}

declare module "#lib/utils/klor" {
  interface Klor {
    getLoggingService(): LoggingService;
  }
}

/** Keeps one logger for each source, and the targets to which they write. */
export class LoggingService extends BaseObject {
  private static __instance?: LoggingService;
  private static targets: AbstractLogTarget[] = [];

  private readonly loggers = new Map<string, Logger>();
  /** Targets whose class has not loaded yet. */
  private uncreated: Record<string, LogTargetDefinition> = {};
  private settings?: Record<string, LoggerSettings>;

  constructor() {
    super();
    if (LoggingService.__instance) return LoggingService.__instance;
    LoggingService.__instance = this;
  }

  static getInstance(): LoggingService {
    return LoggingService.__instance ?? new LoggingService();
  }

  /**
   * Registers the target, in place of any other with the same name. Then tries again to create the targets whose class was
   * missing, since it may have arrived.
   */
  static registerTarget(target: AbstractLogTarget): void {
    const others = LoggingService.targets.filter(({ targetName }) => targetName !== target.targetName);
    LoggingService.targets = [...others, target];
    KLOR.timer.job("generateMissingLogTargets", 10, () => LoggingService.getInstance().generateMissingLogTargets());
  }

  static clearTargets(): void {
    LoggingService.targets = [];
  }

  getLogger(source?: string | null): Logger {
    const name = source ?? DEFAULT_SOURCE;
    let logger = this.loggers.get(name);
    if (!logger) {
      logger = new Logger(this, name, this.getLoggerSettings(name));
      this.loggers.set(name, logger);
    }
    return logger;
  }

  /** Replaces the targets and levels from the start-up by those of the configuration. */
  setTargetSettings({ targets, loggers }: LoggingPreferences): void {
    LoggingService.clearTargets();
    this.generateLogTargets(targets ?? {}); // configurations have null for what is missing
    this.settings = loggers;
    for (const [source, logger] of this.loggers) logger.setTargetSettings(this.getLoggerSettings(source));
  }

  generateLogTargets(targets: Record<string, LogTargetDefinition>): void {
    this.uncreated = {};
    for (const [targetName, definition] of Object.entries(targets)) {
      try {
        if (KLOR.getClass(definition["class-name"], true)) {
          KLOR.create(definition["class-name"], { ...definition.options, targetName });
        } else {
          this.uncreated[targetName] = definition;
        }
      } catch (error) {
        console.error(error); // the application can do without it
      }
    }
  }

  generateMissingLogTargets(): void {
    if (Object.keys(this.uncreated).length > 0) this.generateLogTargets(this.uncreated);
  }

  getLoggerSettings(source: string): LoggerSettings {
    if (this.settings) return { ...this.settings["DEFAULT"], ...this.settings[source] };
    return Object.fromEntries(this.getTargets().map((target) => [target.targetName, target.defaultLogLevel]));
  }

  /** The targets that the settings name, or the default ones if there are no settings. */
  getTargets(settings?: LoggerSettings): AbstractLogTarget[] {
    return LoggingService.targets.filter((target) =>
      settings ? Boolean(settings[target.targetName]) : target.isDefaultTarget,
    );
  }
}

/**
 * Writes the messages of one source. If a message takes long to build, pass a function: it is only called if a target wants the
 * message.
 */
export class Logger extends BaseObject {
  constructor(
    private readonly service: LoggingService,
    private readonly source: string,
    private settings: LoggerSettings,
  ) {
    super();
  }

  debug(message: unknown): void {
    this.#write("DEBUG", message);
  }

  info(message: unknown): void {
    this.#write("INFO", message);
  }

  warning(message: unknown): void {
    this.#write("WARNING", message);
  }

  warn(message: unknown): void {
    this.warning(message);
  }

  error(message: unknown): void {
    this.#write("ERROR", message);
  }

  critical(message: unknown): void {
    this.#write("CRITICAL", message);
  }

  setTargetSettings(settings: LoggerSettings): void {
    this.settings = settings;
  }

  /** The current time in UTC, as "MM-DD-YYYY HH:mm:ss". */
  getTimestamp(): string {
    const [year, month, day, time] = new Date().toISOString().split(/[-T.]/);
    return `${month}-${day}-${year} ${time}`;
  }

  #write(type: LogLevel, message: unknown): void {
    const targets = this.service.getTargets(this.settings).filter(({ targetName }) => {
      const rank = RANKS[this.settings[targetName] as LogLevel] ?? RANKS.DEBUG;
      return rank >= RANKS[type];
    });
    if (targets.length === 0) return; // no target wants most lines
    const line = { type, source: this.source, timeStamp: this.getTimestamp() };
    for (const target of targets) writeLine(target, message, line);
  }
}

/**
 * The targets that are writing a line at the moment. If writing logs something itself, the same target must not get that line
 * too, or it would never end.
 */
const writing = new Set<AbstractLogTarget>();

/** Never throws, since logging must not disturb its caller. */
function writeLine(target: AbstractLogTarget, message: unknown, line: LogLine): void {
  if (writing.has(target)) return;
  try {
    const made = typeof message === "function" ? message() : message;
    writing.add(target);
    target.log(made, line);
  } catch (error) {
    console.error(error);
  } finally {
    writing.delete(target);
  }
}

KLOR.getLoggingService = LoggingService.getInstance;

const services = KLOR.Package("com.tarvonel.client.lib.services");
services.Class("LoggingService", LoggingService);
services.Class("Logger", Logger);
