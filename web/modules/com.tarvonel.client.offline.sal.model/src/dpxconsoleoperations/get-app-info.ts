/*
 * Gathers what the about screen shows from two sources, the device's login details and the cached
 * user information. Both are read at the same time, and each reader turns a failure into an empty
 * object, so losing one source doesn't cost the values of the other. Whatever neither supplies
 * comes from the defaults.
 */
import { KLOR } from "#lib/utils";
import { Operation } from "#modules/com.tarvonel.client.mvc/src/api";
import { Facade } from "../nativeservice.ts";
import { Cache } from "../utils/cache.ts";
import type { AppInfo } from "./requests.ts";

const DEFAULTS: AppInfo = {
  version: "0.0.0",
  server_version: "N/A",
  org_type: "Unknown",
  org_tag: "NA",
  user_name: "Tarvonel User",
  user_login: "user@example.com",
};

/** Describes the application, its org and the signed-in user. */
export class GetAppInfo extends Operation<"DPXCONSOLE.GET_APP_INFO"> {
  protected override async perform(): Promise<AppInfo> {
    const [login, user] = await Promise.all([readLogin(), readUser()]);
    const known = {
      version: login["AppVersion"],
      server_version: user["KlorVersion"],
      org_type: login["EnvDefault"],
      org_tag: login["EnvTag"],
      user_name: user["UserName"],
      user_login: user["UserLogin"],
    };
    // Empty values are dropped before the merge, because a spread undefined would overwrite its
    // default: without a cached user, server_version stays "N/A".
    return { ...DEFAULTS, ...Object.fromEntries(Object.entries(known).filter(([, value]) => value)) };
  }
}

type Details = Record<string, unknown>;

async function readLogin(): Promise<Details> {
  try {
    return { ...(await Facade.createLoginInfoRequest().execute()).data };
  } catch {
    return {};
  }
}

async function readUser(): Promise<Details> {
  try {
    return (await Cache.readObjectFromDBCache<Details>("USER_INFO")) ?? {};
  } catch {
    return {};
  }
}

const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxconsole.operations");
operations.Class("GetAppInfo", GetAppInfo);
