import type { Globalization } from "#container/page/bridge-types";
import { ask, reasonOf } from "./bridge.ts";
import { credentials } from "./credentials.ts";
import { FILEIO, type Reply } from "./file.ts";
import { KLORPlugin } from "./general-plugin.ts";
import { signOut } from "./http-commands.ts";
import { OAUTH } from "./sign-in.ts";

export type DeviceReply = Reply & { Permission?: string };

/** The parameters of all device commands; each command reads only some of them. */
export interface DeviceParameters {
  phone?: string;
  message?: string;
  address?: string;
  subject?: string;
  attachmentFiles?: string[];
  files?: string[];
  latitude?: string;
  longitude?: string;
  link?: string;
  delay?: number;
}

type Execute = (parameters: DeviceParameters) => Promise<DeviceReply | undefined>;

/** The device reports a lost connection only after a while. */
const SETTLING_TIME = 2000;
const DONE: Reply = { Status: true, Result: "" };

/** The methods of the type "MISC". */
export const miscellaneous: Record<string, Execute> = {
  async LOGININFO() {
    try {
      const { instance_url: InstanceURL, login_url: EndPointURL, user_info_url: IdentityURL } = credentials();
      return listOf({ ...(await OAUTH.getUserInfo()), InstanceURL, EndPointURL, IdentityURL });
    } catch (error) {
      return { Status: false, Result: reasonOf(error) };
    }
  },

  async DEVICEINFO() {
    const details = nativeBridge.device;
    return listOf({
      "barcode-enabled": true,
      "client-type": "mobile",
      "device-platform": details.platform,
      details,
    });
  },

  async LOCALEFORMAT() {
    try {
      return listOf(await localeFormats());
    } catch {
      const Result = "Unable to get current locale time format!";
      console.error(Result);
      return { Status: false, Result };
    }
  },

  async GETDOWNLOADFOLDERPATH() {
    const { Status, Result } = await FILEIO.dirInfo({ operationData: { FilePath: "{DownloadDirectory}/" } });
    return Status ? listOf((JSON.parse(Result) as { FilePath: string }).FilePath) : { Status, Result: "[]" };
  },

  SMS: ({ phone, message }) => whenOver(KLORPlugin.sendSMS({ phone, message })),
  EMAIL: ({ address, subject, message, attachmentFiles }) =>
    whenOver(KLORPlugin.sendEmail({ address, subject, message, attachmentFiles })),
  SHARE: ({ files }) => whenOver(KLORPlugin.shareFiles({ files })),

  async TEL({ phone }) {
    void KLORPlugin.openPhone({ phone });
    return DONE;
  },

  async GEO(place) {
    const { latitude, longitude } = place;
    const location = JSON.stringify(place);
    void KLORPlugin.openMap({ location, latitude: latitude || "0", longitude: longitude || "0" });
    return DONE;
  },

  async BROWSER({ link }) {
    if (link) await ask("System", "openLink", link.includes(":") ? link : `http://${link}`);
    return DONE;
  },

  async SCAN() {
    try {
      return listOf(await ask("BarcodeScanner", "scan"));
    } catch (failure) {
      return { ...listOf(failure), Status: false };
    }
  },

  async SIGNOUT() {
    await signOut();
    return undefined;
  },

  async EXIT() {
    void ask("System", "exit");
    return undefined;
  },
};

export async function checkConnectivity({ delay }: DeviceParameters): Promise<DeviceReply> {
  await new Promise((resolve) => setTimeout(resolve, delay || SETTLING_TIME));
  return { Status: true, Result: String(OAUTH.checkConnection()) };
}

export async function locate(): Promise<DeviceReply> {
  try {
    const [lat, lng, accuracy] = (await KLORPlugin.getGeolocation()).split(" ");
    return { Status: true, Result: JSON.stringify({ location: { lat, lng }, accuracy }) };
  } catch (failure) {
    const isSwitchedOff = failure === "Failure";
    return {
      Status: false,
      Result: "Unable to determine location.",
      Permission: isSwitchedOff ? "Application Location Service Setting is disabled by the User" : "Success",
    };
  }
}

async function localeFormats(): Promise<object> {
  type Pattern = Globalization["datePattern"]["arguments"][0];
  const pattern = async (formatLength: Pattern["formatLength"], selector: Pattern["selector"]) =>
    (await ask("Globalization", "datePattern", { formatLength, selector })).pattern;
  const [time, date, long_time, long_date, full_date_time, locale, decimal, currency] = await Promise.all([
    pattern("short", "time"),
    pattern("short", "date"),
    pattern("long", "time"),
    pattern("long", "date"),
    pattern("full", "date and time"),
    ask("Globalization", "localeName"),
    ask("Globalization", "numberPattern", { type: "decimal" }),
    ask("Globalization", "numberPattern", { type: "currency" }),
  ]);
  return {
    time,
    date,
    long_time,
    long_date,
    full_date_time,
    locale,
    number_group_separator: decimal.grouping,
    number_decimal_separator: decimal.decimal,
    currency_group_separator: currency.grouping,
    currency_decimal_separator: currency.decimal,
  };
}

/** Most of these commands answer with a list of one element. */
function listOf(element: unknown): Reply {
  return { Status: true, Result: JSON.stringify([element]) };
}

/** Reports success in any case: the application never learns whether the technician has sent the message. */
async function whenOver(work: Promise<unknown>): Promise<Reply> {
  await work.catch(() => undefined);
  return DONE;
}
