/*
 * Builds the commands by which one application finds, calls and queries the other. `CommandRunner`
 * merges them with its other commands and turns whatever they throw into a failed reply. Without
 * the explorer, asking for an application yields an empty list, while sending a message or reading
 * data fails.
 */
import { Applications } from "#container/applications";
import { type Commands, type LaptopContext, text } from "#container/laptop/commands";
import { accessData } from "#container/laptop/data-access";

/** How the application and the explorer, which run side by side on a laptop, exchange messages and data. */
export function applicationCommands(context: LaptopContext): Commands {
  const { page, application, applications, switches, session } = context;
  return {
    "EXTERNALAPP/APPINFO": ({ AppName }) => {
      const isInstalled = switches.hasExplorer && Applications.names.includes(text(AppName));
      const Running = String(applications.isOpen(text(AppName)));
      return JSON.stringify(isInstalled ? [{ Installed: "true", Running }] : []);
    },

    "EXTERNALAPP/SENDMESSAGE": async ({ AppName, externalRequest }) => {
      if (!switches.hasExplorer) throw new Error("There is no other application on this device");
      await applications.send(page, text(AppName), text(externalRequest));
      return "";
    },

    "SETMESSAGEHANDLER/SETMESSAGEHANDLER": ({ handler }) => {
      // An empty handler name registers nothing, but is still answered.
      if (text(handler)) applications.listen(application, page, text(handler));
      return "";
    },

    "APPLICATIONFOCUS/APPLICATIONFOCUS": async () => {
      await page.ask("focus", null);
      return "";
    },

    // Has no method in its key: the runner falls back to the type alone and passes the method's
    // name as `method`.
    DATAACCESSAPI: ({ method, ...request }) => {
      if (!switches.hasExplorer) throw new Error("There is no other application on this device");
      // A request without `userName` counts as the current user's.
      const user = session.current?.technician.username;
      if (text(request["userName"] ?? user) !== user) throw new Error("Another user is signed in");
      return accessData(context.neighbour().database, text(method), request);
    },
  };
}
