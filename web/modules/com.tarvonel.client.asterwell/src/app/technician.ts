import { Event } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, type Klor } from "#lib/utils";
import { host } from "#modules/com.tarvonel.client.asterwell.offline.model/src/host";
import { explorerSync } from "#modules/com.tarvonel.client.asterwell.offline.model/src/sync-service";
import type { UserInfo } from "#modules/com.tarvonel.client.offline.sal.model/src/utils";
import type { Console } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/colleagues";
import { applyDeviceLocale } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/device-locale";
import { adoptNumberFormat } from "#toolkit/toolkit";

/** Finds out who is signed in, and adopts their language, formats and time zone. */
export async function meetTechnician(): Promise<UserInfo> {
  const application = host()?.KLOR;
  const user = application ? askApplication(application) : await askDevice();
  adoptNumberFormat(user);
  // the widgets' texts follow the technician's language
  KLOR.getClient().triggerEvent(new Event("GLOBAL.HANDLE_USER_INFO", undefined, user));
  return user;
}

/** The application around the explorer already knows the technician. */
function askApplication(application: Klor): UserInfo {
  const dates = application.Package("com.tarvonel.client.lib.datetimeutils")["DatetimeUtil"] as typeof DatetimeUtil;
  DatetimeUtil.setLocale(dates.getLocale());
  DatetimeUtil.setDateFormat(dates.getDefaultDateFormat());
  DatetimeUtil.setTimeFormat(dates.getDefaultTimeFormat());
  DatetimeUtil.setLongDateFormat(dates.getDefaultLongDateFormat());
  adoptZone(dates.getTimezone(), dates.getTimezoneOffset());
  return application.getCurrentApplication<Console>()?.getUserInfo?.() ?? {};
}

async function askDevice(): Promise<UserInfo> {
  const formats: UserInfo = {};
  await applyDeviceLocale(formats).catch(() => false); // without the formats, dates are shown as they are stored
  const {
    SFUserId: UserId,
    UserName: UserLogin,
    TimeZone,
    TimeZoneOffSet,
    Locale: Language, // the device's own "Language" is always English
  } = await explorerSync().getUserInfo();
  adoptZone(TimeZone, TimeZoneOffSet);
  return { ...formats, Language, UserId, UserLogin };
}

function adoptZone(name?: string, offset?: string | number): void {
  if (offset !== undefined) DatetimeUtil.setTimezoneOffset(offset);
  if (name) DatetimeUtil.setTimezone(name);
}
