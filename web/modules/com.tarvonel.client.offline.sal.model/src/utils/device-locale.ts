/*
 * Fetches the locale settings of the device, applies them to the shared date utility and copies
 * them to the given user. Without data from the device, both stay as they were and the result is
 * false.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { Facade, type LocaleFormat } from "../nativeservice.ts";
import type { UserInfo } from "./colleagues.ts";

/** Shows dates and numbers as the technician has set them on the device. Returns whether the device has said how. */
export async function applyDeviceLocale(user: UserInfo): Promise<boolean> {
  const { data } = await Facade.createLocaleFormatRequest()
    .execute()
    .fail(() => KLOR.getLoggingService().getLogger("DPXCONSOLE-ROOT").debug("Unable to cache locale info"));
  if (!data) return false;
  const format = data as LocaleFormat;
  const longDate = DatetimeUtil.convertFormatToJSFormat(format.long_date);
  DatetimeUtil.setLocale(format.locale.value);
  DatetimeUtil.setDateFormat(DatetimeUtil.convertFormatToJSFormat(format.date));
  DatetimeUtil.setTimeFormat(DatetimeUtil.convertFormatToJSFormat(format.time));
  DatetimeUtil.setLongDateFormat(longDate);
  // Changes the caller's object in place. The short date and time formats are read back from the
  // date utility, so the setters above must run first; the separators are copied just as the
  // device gave them.
  Object.assign(user, {
    LongDateFormat: longDate,
    TimeFormat: DatetimeUtil.getDefaultTimeFormat(),
    DateFormat: DatetimeUtil.getDefaultDateFormat(),
    DecimalSeparator: format.number_decimal_separator,
    ThousandSeparator: format.number_group_separator,
    CurrencyDecimalSeparator: format.currency_decimal_separator,
    CurrencyThousandSeparator: format.currency_group_separator,
  });
  return true;
}
