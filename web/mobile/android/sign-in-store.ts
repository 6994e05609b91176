import { ask } from "./bridge.ts";
import { DBAL } from "./database.ts";
import { KLORPlugin } from "./general-plugin.ts";

/** What the device keeps of a sign-in at one login server. */
export interface Connection {
  loginUrl: string;
  instanceUrl: string;
  refreshToken: string;
  accessToken: string;
  /** The technician's identity address. */
  userInfoUrl: string;
}

export interface User {
  UserName: string;
  TimeZone: string;
  Locale: string;
  SFUserId: string;
}

export interface LoginInfo extends Partial<User> {
  AppVersion: string;
  EnvDefault: string;
  EnvTag: string;
  Language?: string;
  IsSyncOnLogin?: number;
  TimeZoneOffSet?: string;
}

type Row = Record<string, string | null>;

export async function createTables(): Promise<void> {
  await DBAL.query({
    doRollBack: true,
    queryArray: [
      `CREATE TABLE IF NOT EXISTS kloro_Connection (Connection_Id INTEGER PRIMARY KEY, Login_Url VARCHAR UNIQUE,
        Instance_Url VARCHAR, Refresh_Token VARCHAR, Access_Token VARCHAR, User_Info_Url VARCHAR, Env_Default VARCHAR,
        Env_Tag VARCHAR)`,
      `CREATE TABLE IF NOT EXISTS kloro_User (User_Id INTEGER PRIMARY KEY, User_Name VARCHAR, Language VARCHAR,
        Is_Sync_On_Login INTEGER, Timezone VARCHAR, Locale VARCHAR, SFUserId VARCHAR)`,
    ],
  });
}

/** The stored connections, or only those of the given login server. */
export async function readConnections(loginUrl?: string): Promise<Connection[]> {
  const where = loginUrl === undefined ? "" : " WHERE Login_Url = ?";
  const rows = await read(`SELECT * FROM kloro_Connection${where}`, loginUrl === undefined ? [] : [loginUrl]);
  return rows.map((row) => ({
    loginUrl: row["Login_Url"] ?? "",
    instanceUrl: row["Instance_Url"] ?? "",
    refreshToken: row["Refresh_Token"] ?? "",
    accessToken: row["Access_Token"] ?? "",
    userInfoUrl: row["User_Info_Url"] ?? "",
  }));
}

/** Stores a new sign-in and replaces an earlier one at the same login server. */
export async function storeConnection(connection: Connection): Promise<void> {
  const environment = JSON.parse((await KLORPlugin.getEnv().catch(() => "")) || "{}") as Record<string, string>;
  await DBAL.query({
    query: `INSERT OR REPLACE INTO kloro_Connection
      (Login_Url, Instance_Url, Refresh_Token, Access_Token, User_Info_Url, Env_Default, Env_Tag)
      VALUES (?, ?, ?, ?, ?, ?, ?)`,
    queryArgs: [
      ...valuesOf(connection),
      environment["envDefault"] || "Production",
      environment["envTag"] || "ContainerTags.TAG018",
    ],
  });
}

/** Stores renewed tokens. The rest of the connection stays as it is. */
export async function updateConnection(connection: Connection): Promise<void> {
  await DBAL.query({
    query: `UPDATE kloro_Connection SET Login_Url = ?, Instance_Url = ?, Refresh_Token = ?, Access_Token = ?,
      User_Info_Url = ? WHERE Login_Url = ?`,
    queryArgs: [...valuesOf(connection), connection.loginUrl],
  });
}

/**
 * Makes this the one signed-in user, in a single statement: if the page ended between two, the device would know nobody, and
 * would open for nobody until the next sign-in.
 */
export async function storeUser({ UserName, TimeZone, Locale, SFUserId }: User): Promise<void> {
  await DBAL.query({
    query: `INSERT OR REPLACE INTO kloro_User (User_Id, User_Name, Language, Is_Sync_On_Login, Timezone, Locale, SFUserId)
      VALUES (1, ?, 'English', 1, ?, ?, ?)`,
    queryArgs: [UserName, TimeZone, Locale, SFUserId],
  });
}

export async function forgetSignIn(): Promise<void> {
  await DBAL.query({ queryArray: ["DELETE FROM kloro_Connection", "DELETE FROM kloro_User"] });
}

/** Whether an initial sync began and never finished. Before the first one, the table doesn't exist. */
export async function hasUnfinishedSync(): Promise<boolean> {
  try {
    const keys = await read("SELECT key FROM ClientCache WHERE key IN ('USER_INFO', 'LAST_SYNC_TIME')");
    return keys.length === 1;
  } catch {
    return false;
  }
}

export async function deleteCache(): Promise<void> {
  await DBAL.query({ query: "DELETE FROM ClientCache" });
}

export async function deleteUserInfoCache(): Promise<void> {
  await DBAL.query({ query: "DELETE FROM ClientCache WHERE key = 'USER_INFO'" });
}

export async function deleteConflicts(): Promise<void> {
  await DBAL.query({ query: "DELETE FROM ClientSyncConflict" });
}

export async function readLoginInfo(AppVersion: string): Promise<LoginInfo> {
  const [connection] = await read("SELECT Env_Default, Env_Tag FROM kloro_Connection").catch((): Row[] => []);
  const environment = {
    AppVersion,
    EnvDefault: connection?.["Env_Default"] ?? "N/A",
    EnvTag: connection?.["Env_Tag"] ?? "NA",
  };
  const [user] = await read("SELECT * FROM kloro_User");
  if (!user) return environment;
  return {
    ...environment,
    UserName: user["User_Name"] ?? "",
    Language: user["Language"] ?? "",
    IsSyncOnLogin: Number(user["Is_Sync_On_Login"]),
    TimeZone: await deviceTimeZone(user["Timezone"] ?? ""),
    Locale: user["Locale"] ?? "",
    SFUserId: user["SFUserId"] ?? "",
    TimeZoneOffSet: offsetText(-new Date().getTimezoneOffset()),
  };
}

/** The name of the device's time zone, or `otherwise` if the device doesn't tell. */
export async function deviceTimeZone(otherwise: string): Promise<string> {
  try {
    const wanted = { formatLength: "short", selector: "date and time" } as const;
    return (await ask("Globalization", "datePattern", wanted)).timezone || otherwise;
  } catch {
    return otherwise;
  }
}

/** "+05:30" for 330 minutes. */
export function offsetText(minutes: number): string {
  const [hours, rest] = [Math.floor(Math.abs(minutes) / 60), Math.abs(minutes) % 60];
  return `${minutes < 0 ? "-" : "+"}${String(hours).padStart(2, "0")}:${String(rest).padStart(2, "0")}`;
}

function valuesOf({ loginUrl, instanceUrl, refreshToken, accessToken, userInfoUrl }: Connection): string[] {
  return [loginUrl, instanceUrl, refreshToken, accessToken, userInfoUrl];
}

async function read(query: string, queryArgs: string[] = []): Promise<Row[]> {
  const { text } = await DBAL.query({ query, queryArgs });
  return JSON.parse(text) as Row[];
}
