import { declareRequests, plainRequest, type RequestsOf } from "./plain-request.ts";

/** Requests about the technician's session, the installation and the connection. */
const sessionRequests = {
  /** "true" or "false", after `delay` milliseconds. */
  ConnectivityRequest: plainRequest<{ delay?: number } | undefined, { data: string }>("CONNECTIVITY", { delay: 2000 }),
  LoginInfoRequest: plainRequest<undefined, { data: LoginInfo }>("LOGININFO"),
  LocaleFormatRequest: plainRequest<undefined, { data: LocaleFormat }>("LOCALEFORMAT"),
  DeviceInfoRequest: plainRequest<undefined, { data: DeviceInfo }>("DEVICEINFO"),
  GetSettingValueRequest: plainRequest<{ settingName: string }, { data: { Key: string; Value: string } }>(
    "GETSETTINGVALUE",
  ),
  /** A key with which other programs may read the technician's data. */
  GenerateApiKeyRequest: plainRequest<undefined, { data: string }>("GENERATEAPIKEY"),
  /** The address of the folder for downloads, from which the page can load files. */
  InstallationsRequest: plainRequest<undefined, { data: string }>("INSTALLATIONS"),
  /** Writes a line into the container's log, and is never answered. */
  TraceRequest: plainRequest<{ message: string }>("TRACE"),
  SignOutRequest: plainRequest("SIGNOUT"),
  ExitRequest: plainRequest("EXIT"),
};

export interface SessionRequests extends RequestsOf<typeof sessionRequests> {}

export interface LoginInfo {
  UserName: string;
  SFUserId: string;
  AppVersion: string;
  /** The kind of org, and the display tag of its name. */
  EnvDefault: string;
  EnvTag: string;
  Language: string;
  IsSyncOnLogin: number | string;
  Locale: string;
  TimeZone: string;
  /** "+hh:mm" */
  TimeZoneOffSet: string;
  InstanceURL: string;
  /** The login server's address. */
  EndPointURL: string;
  /** Ends with the ids of the org and of the technician. */
  IdentityURL?: string;
}

/** Patterns and separators from the technician's settings on the device. */
export interface LocaleFormat {
  time: string;
  date: string;
  long_time: string;
  long_date: string;
  full_date_time: string;
  locale: { value: string };
  number_group_separator: string;
  number_decimal_separator: string;
  currency_group_separator: string;
  currency_decimal_separator: string;
}

export interface DeviceInfo {
  "client-type": "laptop" | "mobile";
  "barcode-enabled": boolean;
  "device-platform": string;
  /** A phone's record with its `uuid`, or the JSON text of a laptop's list of {Key, Value}. */
  details: { uuid: string } | string;
}

declareRequests(sessionRequests);
