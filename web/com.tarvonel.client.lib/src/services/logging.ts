import { BaseObject } from "#lib/api/object";
import type { AbstractLogTarget, LogLine, LogTargetOptions } from "#lib/services/log-targets";
import { KLOR } from "#lib/utils";

/** From the chattiest on; a target that writes a level also writes those of a lower rank. */
const RANKS = { DEBUG: 5, INFO: 4, WARNING: 3, ERROR: 2, CRITICAL: 1, NONE: 0 } as const;
const DEFAULT_SOURCE = "KLORCONSOLECORE";

export type LogLevel = keyof typeof RANKS;

/** A level for each target, by the target's name. */
export type LoggerSettings = Record<string, string>;

/** The application parameter "klor-logging-preferences". */
export interface LoggingPreferences {
  targets?: Record<string, LogTargetDefinition>;
  /** Settings by source name; those of "DEFAULT" hold wherever a source says nothing else. */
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

/** Keeps one logger for each source and the targets that they write to. */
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

  /** Makes the target the only one of its name. Its class may be what other targets have been waiting for. */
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

  /** Puts the targets and levels of the configuration in the place of those that start-up began with. */
  setTargetSettings({ targets = {}, loggers }: LoggingPreferences): void {
    LoggingService.clearTargets();
    this.generateLogTargets(targets);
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

  /** The targets that the settings name, or without settings the default ones. */
  getTargets(settings?: LoggerSettings): AbstractLogTarget[] {
    return LoggingService.targets.filter((target) =>
      settings ? Boolean(settings[target.targetName]) : target.isDefaultTarget,
    );
  }
}

/** Writes the messages of one source. A message that takes long to make may be a function, which is called only if a target wants it. */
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
    if (targets.length === 0) return; // most lines are for nobody
    const line = { type, source: this.source, timeStamp: this.getTimestamp() };
    for (const target of targets) writeLine(target, message, line);
  }
}

/** The targets that are writing a line. If writing it logs something itself, that would come back to the same target without end. */
const writing = new Set<AbstractLogTarget>();

/** Logging never fails its caller. */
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
