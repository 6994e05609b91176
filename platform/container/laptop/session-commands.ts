/*
 * Answers a page's questions about the signed-in technician, the device, its formats and the
 * settings, and carries out sign-out, exit and reload. One call builds a table of handlers keyed
 * by command name, which share the context of the page they were built for. The session's current
 * sign-in is read when a command runs, because it can end or change while the table lives on.
 */
import { randomBytes } from "node:crypto";
import { datePattern, offsetOf, separators } from "#container/globalization";
import { type Commands, type LaptopContext, listOfOne, text } from "#container/laptop/commands";

/**
 * Other platforms keep Node's own name: "win32" becomes "windows", but "linux" stays "linux".
 */
const PLATFORMS: Partial<Record<NodeJS.Platform, string>> = { win32: "windows", darwin: "mac" };

/** What the page asks about the technician, the device and its formats. */
export function sessionCommands(context: LaptopContext): Commands {
  const { page, session, settings, deviceId, workspace } = context;
  return {
    "MISC/LOGININFO": () => {
      if (!session.current) throw new Error("Nobody is signed in");
      // Fields are picked one by one because the same object holds the access and refresh tokens,
      // which must not reach the page.
      const { technician, instance_url, login_url, id } = session.current;
      return listOfOne({
        UserName: technician.username,
        SFUserId: technician.user_id,
        AppVersion: settings["AppVersion"],
        EnvDefault: settings["EnvDefault"],
        EnvTag: settings["EnvTag"],
        Language: "English",
        IsSyncOnLogin: 1,
        Locale: page.locale,
        TimeZone: page.timeZone,
        TimeZoneOffSet: offsetOf(page),
        InstanceURL: instance_url,
        EndPointURL: login_url,
        IdentityURL: id,
      });
    },

    "MISC/DEVICEINFO": () =>
      listOfOne({
        "client-type": "laptop",
        "barcode-enabled": true,
        "device-platform": PLATFORMS[process.platform] ?? process.platform,
        details: JSON.stringify([{ Key: "BiosSerialNumber", Value: deviceId }]),
      }),

    "MISC/LOCALEFORMAT": () => {
      // Numbers and currency share this one pair of separators.
      const { grouping, decimal } = separators(page);
      return listOfOne({
        time: datePattern(page, "short", "time"),
        date: datePattern(page, "short", "date"),
        long_time: datePattern(page, "long", "time"),
        long_date: datePattern(page, "long", "date"),
        full_date_time: datePattern(page, "full", "date and time"),
        locale: { value: page.locale },
        number_group_separator: grouping,
        number_decimal_separator: decimal,
        currency_group_separator: grouping,
        currency_decimal_separator: decimal,
      });
    },

    "MISC/GETSETTINGVALUE": ({ settingName }) =>
      listOfOne({ Key: text(settingName), Value: settings[text(settingName)] ?? "" }),

    "MISC/GENERATEAPIKEY": () => randomBytes(24).toString("base64url"),

    "MISC/GETDOWNLOADFOLDERPATH": async () => {
      await workspace.files.makeFolder("{DownloadDirectory}");
      // Drops a single trailing slash: "/a/b/" becomes "/a/b".
      return listOfOne((await workspace.files.entry("{DownloadDirectory}")).address.replace(/\/$/, ""));
    },

    "MISC/SIGNOUT": async () => {
      // Laptop's signOut asks every open page to reload before this wait ends, so the asking page
      // may be gone before the answer.
      await context.signOut();
      return undefined;
    },

    "MISC/EXIT": async () => {
      await context.exit();
      return undefined;
    },

    // every database is encrypted from the start, so there is nothing to convert
    "ENCRYPT_OR_DECRYPT/default": () => JSON.stringify({ restartApp: false }),

    "APP_RESTART/default": async () => {
      // Reloads just the asking page and leaves the session alone, unlike sign-out.
      await page.ask("reload", null);
      return "";
    },
  };
}
