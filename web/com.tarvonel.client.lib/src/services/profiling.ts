import { Event, EventDispatcher } from "#lib/api/event";
import { KLOR } from "#lib/utils";

/** A measurement from the server. Its times look like "2026-12-22T09:30:05.250Z", but are in the device's local time. */
export interface ServerEntry {
  reqtype?: string;
  name?: string;
  description?: string;
  begintime?: string;
  endtime?: string;
}

/** A measurement of the page or the server, in milliseconds since the page began to load. */
export interface TimingEntry {
  entryType: string;
  name: string;
  startTime: number;
  duration: number;
  rawdata?: ServerEntry;
}

declare module "#lib/utils/klor" {
  interface Klor {
    getProfilingService(): ProfilingService;
  }
}

type TimingAttribute = Exclude<keyof PerformanceTiming, "toJSON">;

/** The start and end of each part of loading the page. */
const INTERVALS: Record<string, [TimingAttribute, TimingAttribute]> = {
  redirect: ["redirectStart", "redirectEnd"],
  cache: ["fetchStart", "domainLookupStart"],
  dns: ["domainLookupStart", "domainLookupEnd"],
  tcp: ["connectStart", "connectEnd"],
  request: ["requestStart", "responseEnd"],
  response: ["responseStart", "responseEnd"],
  unload: ["unloadEventStart", "unloadEventEnd"],
  dom: ["domLoading", "domComplete"],
  content: ["domContentLoadedEventStart", "domContentLoadedEventEnd"],
  load: ["loadEventStart", "loadEventEnd"],
  total: ["navigationStart", "loadEventEnd"],
};
const DEFAULT_EVENTS = ["REFRESH_CONTENT", "DATA_UPDATED"];
const SERVER_KEYS = ["reqtype", "name", "description", "begintime", "endtime"];

/**
 * Measures how long things take, with the web view's own marks and measures. Measurements are named "<action>_<type>_<name>",
 * such as "load_manifest_com.tarvonel.client.tasks".
 */
export class ProfilingService extends EventDispatcher {
  private static __instance?: ProfilingService;

  #serverEntries: TimingEntry[] = [];

  constructor() {
    super();
    if (ProfilingService.__instance) return ProfilingService.__instance;
    ProfilingService.__instance = this;
  }

  static getInstance(): ProfilingService {
    return ProfilingService.__instance ?? new ProfilingService();
  }

  begin(name: string, type?: string, action?: string): this | false {
    if (typeof name !== "string") return false;
    performance.mark(`${measurementName(name, type, action)}_begin`);
    return this;
  }

  /** Ends a measurement. Does nothing if it was never started. */
  end(name: string, type?: string, action?: string): this | false {
    if (typeof name !== "string") return false;
    const measurement = measurementName(name, type, action);
    if (this.getEntriesByName(`${measurement}_begin`).length === 0) return this;
    performance.mark(`${measurement}_end`);
    return this.measure(measurement).clearMarks(measurement);
  }

  mark(name: string, type?: "begin" | "end", measure?: boolean, clear?: boolean): this {
    performance.mark(type === "begin" || type === "end" ? `${name}_${type}` : name);
    if (measure) this.measure(name);
    if (clear) this.clearMarks(name);
    return this;
  }

  measure(name: string, begin = `${name}_begin`, end = `${name}_end`): this {
    performance.measure(name, begin, end);
    return this;
  }

  clearMarks(name?: string): this {
    performance.clearMarks(name);
    if (name) for (const end of ["begin", "end"]) performance.clearMarks(`${name}_${end}`);
    return this;
  }

  clearMeasure(name?: string): this {
    performance.clearMeasures(name);
    return this;
  }

  getEntries(): TimingEntry[] {
    return [...performance.getEntries(), ...this.#serverEntries];
  }

  getEntriesByName(name: string): TimingEntry[] {
    return [...this.#serverEntries.filter((entry) => entry.name === name), ...performance.getEntriesByName(name)];
  }

  getEntriesByType(type: string): TimingEntry[] {
    return [...this.#serverEntries.filter((entry) => entry.entryType === type), ...performance.getEntriesByType(type)];
  }

  getMeasurementByName(name: string): TimingEntry[] {
    return this.getEntriesByType("measure").filter((entry) => entry.name === name);
  }

  /** The classes of all entries, each once, with the type that the web view gives such entries. */
  getEntryTypes(): { name: string; entryType: string }[] {
    const types = new Map<string, string>();
    for (const entry of this.getEntries()) {
      const name = KLOR.typeOf(entry);
      if (!types.has(name)) types.set(name, entry.entryType);
    }
    return [...types].map(([name, entryType]) => ({ name, entryType }));
  }

  getMeasureDataByAction(action: string): TimingEntry[] {
    return this.#measuresWith(([first]) => first === action);
  }

  getMeasureDataByType(type: string): TimingEntry[] {
    return this.#measuresWith(([, second]) => second === type);
  }

  getMeasureDataByName(name: string): TimingEntry[] {
    return this.#measuresWith(([, , ...rest]) => rest.join("_") === name);
  }

  getMeasureDataByText(text: string): TimingEntry[] {
    return this.#measuresWith((parts) => parts.slice(0, 2).join("_") === text);
  }

  getMeasureEntryTypes(): { action: string; type: string }[] {
    const pairs = new Map<string, { action: string; type: string }>();
    for (const { name } of this.getEntriesByType("measure")) {
      const [action, type, ...rest] = name.split("_");
      if (action !== undefined && type !== undefined && rest.length > 0)
        pairs.set(`${action}_${type}`, { action, type });
    }
    return [...pairs.values()];
  }

  /** How long each part of loading the page took; negative if it isn't over yet. */
  getTimes(): { name: string; duration: number }[] {
    return Object.entries(INTERVALS).map(([name, [begin, end]]) => ({
      name,
      duration: performance.timing[end] - performance.timing[begin],
    }));
  }

  getTimesByType(interval: string): number {
    const time = this.getTimes().find(({ name }) => name === interval);
    return Math.max(time?.duration ?? 0, 0);
  }

  getTimingOptions(): typeof INTERVALS {
    return INTERVALS;
  }

  getNativeProfiler(): Performance {
    return performance;
  }

  getDefaultEvents(): string[] {
    return DEFAULT_EVENTS;
  }

  /** Returns false for an entry with any member that the server doesn't report. */
  addServerEntry(entry: ServerEntry): false | undefined {
    if (KLOR.typeOf(entry) !== "Object") return undefined;
    if (!Object.keys(entry).every((key) => SERVER_KEYS.includes(key))) return false;
    const begin = localTime(entry.begintime);
    this.#serverEntries.push({
      rawdata: entry,
      entryType: String(entry.reqtype).toLowerCase(),
      name: String(entry.name),
      startTime: begin - performance.timeOrigin,
      duration: Math.abs(localTime(entry.endtime) - begin),
    });
    return undefined;
  }

  clearServerEntries(): void {
    this.#serverEntries = [];
  }

  raiseEvent(type: string, context: object, data: unknown = { request: "", responder: "" }): void {
    if (DEFAULT_EVENTS.includes(type)) this.triggerEvent(new Event(type, context, data));
  }

  /** Does nothing, since the web view's developer tools can export measurements. */
  exportToFile(): void {}

  #measuresWith(isWanted: (parts: string[]) => boolean): TimingEntry[] {
    return this.getEntriesByType("measure").filter(({ name }) => isWanted(name.split("_")));
  }
}

function measurementName(name: string, type?: string, action?: string): string {
  return `${typeof action === "string" ? action : "nonspecAction"}_${typeof type === "string" ? type : "nonspecType"}_${name}`;
}

/** Reads a time from the server, which is local although it ends with "Z". */
function localTime(time = ""): number {
  const [year, month, day, hours, minutes, seconds] = time.split(/[-T:]/).map(Number.parseFloat) as number[];
  return new Date(year!, month! - 1, day, hours, minutes, 0, Math.round(seconds! * 1000)).getTime();
}

KLOR.getProfilingService = ProfilingService.getInstance;
KLOR.Package("com.tarvonel.client.lib.services").Class("ProfilingService", ProfilingService);
