import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { Facade, type LoginInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import { execQuery } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/query";
import { UNSENT_IDS_OF_APPLICATION } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/unsent-work";
import { readStoredValues } from "./sync-settings.ts";

const ATTEMPTS = 4;
const PAUSE = 500;

export interface DeviceContents {
  /** The server's time of the last data sync. */
  time?: string;
  /** The technician whose data the device holds. */
  owner?: UserInfo;
  /** Who has signed in. */
  login: LoginInfo;
  /** Whether there is work that the server has never received. */
  hasUnsentWork: boolean;
  /** Whether the configuration is complete. */
  isValid: boolean;
}

/** Fails if something can't be read, even after several attempts. A device that can't be read isn't an empty one. */
export async function readDeviceContents(validate: () => Promise<boolean>): Promise<DeviceContents> {
  const isValid = await insistOn(validate); // gives an empty device its tables
  return { ...(await insistOn(readTables)), isValid };
}

async function insistOn<Answer>(read: () => Promise<Answer>): Promise<Answer> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await read();
    } catch (error) {
      if (attempt === ATTEMPTS) throw error;
      await new Promise((goOn) => setTimeout(goOn, PAUSE));
    }
  }
}

async function readTables(): Promise<Omit<DeviceContents, "isValid">> {
  const [{ data: login }, stored, unsent] = await Promise.all([
    Facade.createLoginInfoRequest().execute(),
    readStoredValues("ClientCache", "key", ["LAST_SYNC_TIME", "USER_INFO"]),
    execQuery({ query: sql`${UNSENT_IDS_OF_APPLICATION} LIMIT 1` }),
  ]);
  if (!login?.UserName) throw new Error("The device does not say who has signed in");
  const owner = KLOR.toObject<UserInfo | "" | undefined>(stored["USER_INFO"]) || undefined;
  return { time: stored["LAST_SYNC_TIME"], owner, login, hasUnsentWork: unsent.length > 0 };
}
