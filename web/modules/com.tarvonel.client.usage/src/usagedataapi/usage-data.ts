import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, type Outcome, withFallback } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import {
  Facade,
  type LoginInfo,
  type ServiceRequestEvent,
  type ServiceResponse,
  type SqlRow,
} from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { getUserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import { discreet, mapTexts } from "../discretion.ts";
import { countRows, groupBy, readTables } from "./database-figures.ts";

/** The data about a sync that has just ended. */
export interface UsageRun {
  syncType: string;
  /** The lines that were logged during the sync. */
  logs: string;
  logType: "error" | "success";
  exceptions: { errorRecords: object[] };
  toolsServerURL: string;
}

const SYNC_FACTS = [
  "LAST_SYNC_TIME",
  "LAST_SYNC_TIME_UPDATE",
  "SYNC_DURATION",
  "LAST_FAILED_SYNC_TYPES",
  "SYNC_STATUS.INITIAL",
  "LAST_SYNC_TIME.INITIAL",
];

/** The greatest number of characters that a report takes from the end of the container's log. */
const LONGEST_LOG = 500_000;

/** Collects the data of a report about a laptop. If some of them can't be read, the others are still reported. */
export class UsageData extends Operation {
  protected readonly __nativeService = Facade;
  /** The container's log for the day of the report. */
  protected readonly consoleLog = `ConsoleError${DatetimeUtil.getFormattedDatetime(new Date(), "YYYY-MM-DD")}.log`;

  /** "error" once `__getSyncErrors` has found any errors. */
  __logType: UsageRun["logType"] = "success";

  constructor(protected readonly __syncData: UsageRun) {
    super();
  }

  /** Reads the results of earlier syncs at once, before the result of this one replaces them. */
  async __getUsageData(): Promise<object> {
    const { logType, logs, exceptions } = this.__syncData;
    const { OrgId: orgid, UserSessionId: session, ...user } = getUserInfo();
    const [syncinfo, version, device, login, consolelog, configuration, tables] = await Promise.all([
      this.__getSyncInfo(),
      this.__getScriptVersion(),
      this.__getClientInfo(),
      this.__getAppInfo(),
      this.#readConsoleLog(),
      this.#readConfiguration(),
      readTables((query) => this.__executeQuery(query)),
    ]);
    const scriptversion = version || "1.0.0";
    const report = {
      errordateutc: DatetimeUtil.getTimestampWithSaveFormat(),
      errordatelocal: DatetimeUtil.getCurrentDatetime("YYYY-MM-DD HH:mm:ss"),
      logtype: logType,
      clientinfo: { ...device, clientappversion: scriptversion, scriptversion, orgid },
      appinfo: {
        version: login.AppVersion || undefined,
        orgtype: login.EnvDefault || undefined,
        orgtag: login.EnvTag || undefined,
        orgid,
        clienttype: KLOR.getClient().getApplicationParameter("client-type"),
      },
      recordcount: await countRows((query) => this.__executeQuery(query), tables),
      syncinfo,
      configuration: { ...configuration, txnobjects: tables },
      userinfo: lowerCased({ OrgId: orgid, ...user }),
      clientlog: { data: logs },
      exception: { data: mapTexts(exceptions, discreet) },
      consolelog,
    };
    return session ? mapTexts(report, (text) => text.replaceAll(String(session), "***")) : report;
  }

  /** Returns no rows after a failure. Other modules may also want the container's response, which says why. */
  __executeQuery<Row extends object = SqlRow>(query: Sql, hear?: (response?: ServiceResponse) => void): Outcome<Row[]> {
    const tell = ({ data }: ServiceRequestEvent) => hear?.(data);
    return withFallback(execQuery<Row>({ query, onSuccess: tell, onError: tell }), () => []);
  }

  async __getScriptVersion(): Promise<string> {
    const [row] = await this.__executeQuery(sql`SELECT value FROM SFUsageData WHERE key = 'USAGE_SCRIPT_VERSION'`);
    return String(row?.["value"] ?? "");
  }

  async __getSyncInfo(): Promise<{ key: string; value: string }[]> {
    return this.#readFacts(sql`SELECT key, value FROM ClientCache WHERE key IN (${SYNC_FACTS})`);
  }

  async #readFacts(query: Sql): Promise<{ key: string; value: string }[]> {
    const rows = await this.__executeQuery<{ key: string; value: string | null }>(query);
    return rows.flatMap(({ key, value }) => (value ? { key, value: tidy(value) } : []));
  }

  /** The errors that the last failed syncs have left on the device. */
  async __getSyncErrors(): Promise<{ key: string; value: string }[]> {
    const errors = await this.#readFacts(sql`SELECT key, value FROM ErrorLog WHERE instr(key, 'SYNC_FAILED_ERROR')`);
    if (errors.length > 0) this.__logType = "error";
    return errors;
  }

  /** The device's own details, with their names in lower case. */
  async __getClientInfo(): Promise<Record<string, string>> {
    const { details } = await answerOf(this.__nativeService.createDeviceInfoRequest().execute(), { details: "" });
    const entries = KLOR.toObject<{ Key: string; Value: string }[] | string>(details);
    if (!Array.isArray(entries)) return {};
    return Object.fromEntries(entries.map(({ Key, Value }) => [Key.toLowerCase(), Value]));
  }

  __getAppInfo(): Outcome<Partial<LoginInfo>> {
    return answerOf(this.__nativeService.createLoginInfoRequest().execute(), {});
  }

  /** Empty if the container doesn't know the setting, and "false" if it doesn't answer. */
  __getAppSetting(settingName: string): Outcome<string> {
    return readAppSetting(settingName);
  }

  async #readConsoleLog(): Promise<{ data: string } | { error: "" }> {
    const reading = this.__nativeService
      .createFileRequest()
      .execute({ operation: "READOPENFILE", file: this.consoleLog });
    const text = await answerOf(reading, undefined);
    if (text === undefined) return { error: "" };
    const lines = text.slice(-LONGEST_LOG).replaceAll("\\'", "'").split("\n");
    if (text.length > LONGEST_LOG) lines.shift(); // `discreet` can't recognise quoted texts in half a line
    return { data: lines.map(discreet).join("\n") };
  }

  async #readConfiguration(): Promise<object> {
    const [processes, wizards, recordTypes] = await Promise.all([
      this.__executeQuery(sql`SELECT process_type, process_name FROM SFProcess`),
      this.__executeQuery(sql`SELECT object_name, wizard_name FROM SFWizard`),
      this.__executeQuery(sql`SELECT SobjectType, Name FROM RecordType`),
    ]);
    return {
      noofdpxprocessess: processes.length,
      dpxprocessnames: groupBy(processes, "process_type", "process_name"),
      noofdpws: wizards.length,
      dpwactions: groupBy(wizards, "object_name", "wizard_name"),
      noofrecordtypes: recordTypes.length,
      recordtypes: groupBy(recordTypes, "SobjectType", "Name"),
    };
  }
}

export function readAppSetting(settingName: string): Outcome<string> {
  const asked = Facade.createGetSettingValueRequest().execute({ settingName });
  return withFallback(
    asked.then(({ data: { Key, Value } }) => (Key === settingName && Value) || ""),
    () => "false",
  );
}

/** The data of a request, or another value if it fails. */
function answerOf<Data, Other>(request: Outcome<{ data: Data }>, otherwise: Other): Outcome<Data | Other> {
  return withFallback(
    request.then(({ data }) => data),
    () => otherwise,
  );
}

/** Reduces backslashes that were escaped twice to one, and removes pairs of blanks. */
function tidy(value: string): string {
  return value.replace(/\\+/g, "\\").replaceAll("  ", "");
}

function lowerCased(members: object): object {
  return Object.fromEntries(Object.entries(members).map(([name, value]) => [name.toLowerCase(), value]));
}
