// Brings up the container, and with it a demonstration org unless there is a real one, and says where to go.
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { type Options, startContainer } from "#container/container";
import { lockFolder } from "#container/folder-lock";
import { startOrg } from "#org/org";

const OWN_FOLDER = join(homedir(), ".field-service", "data");

const {
  /** The address of another org's login server, and the id under which it knows this program. */
  ORG_ADDRESS,
  CLIENT_ID = "field-service",
  /** The script of Google Maps, and the id under which that knows this program. The demonstration org has its own. */
  MAP_SCRIPT,
  MAP_CLIENT_ID = CLIENT_ID,
  /** The kinds of links that open the customer's own programs, such as "pumptool" for "pumptool://…". */
  PROGRAM_LINKS = "",
  /** The container's port on loopback. The demonstration org takes the next one. */
  PORT = "4747",
  DATA_FOLDER = OWN_FOLDER,
  FORM = "laptop",
  /** Keeps the device without a network, also from a demonstration org on this machine. */
  OFFLINE,
  /** Leaves a laptop to a colleague. */
  SIGN_OUT,
} = process.env;

const FORMS: Record<string, Options["form"]> = { laptop: "laptop", tablet: "tablet", phone: "phone" };

const dataFolder = resolve(DATA_FOLDER);
// browsers that are installed as confined packages can't read files in hidden folders
const entrance = dataFolder === OWN_FOLDER ? join(homedir(), "field-service.html") : join(dataFolder, "start.html");

function tellWay(): void {
  const address = pathToFileURL(entrance);
  console.log(`The application is running: open ${address} in a browser`);
  if (FORM === "laptop")
    console.log(`The explorer of machines alone, with data of its own: ${address}#asterwell-index.html`);
}

try {
  const form = FORMS[FORM];
  if (!form) throw new Error(`There is no ${FORM}. Choose one of these: FORM=${Object.keys(FORMS).join(", ")}`);
  if (ORG_ADDRESS && !/^https?:\/\/./.test(ORG_ADDRESS)) {
    throw new Error(`${ORG_ADDRESS} is no whole address: ORG_ADDRESS=https://…`);
  }
  const unlock = lockFolder(dataFolder);
  if (!unlock) {
    tellWay();
    console.log(
      "It was started before. End it first to start it changed or in another form, or choose another PORT and DATA_FOLDER",
    );
    process.exit();
  }
  const org = ORG_ADDRESS ? undefined : await startOrg({ port: Number(PORT) + 1, dataFolder: `${dataFolder}.org` });
  unlock(); // the container takes the folder at once
  const mapAddress = MAP_SCRIPT ?? (org && `${org.address}/maps/script`);
  const container = await startContainer({
    form,
    // browsers show an address with a slash at its end
    org: { address: ORG_ADDRESS?.replace(/\/+$/, "") ?? org!.address, clientId: CLIENT_ID },
    mapScript: mapAddress ? { address: mapAddress, clientId: MAP_CLIENT_ID } : undefined,
    programs: PROGRAM_LINKS.toLowerCase().match(/[a-z][a-z\d+.-]*/g) ?? [],
    dataFolder,
    port: Number(PORT),
    entrance,
    webFolder: join(import.meta.dirname, "../web"),
    switches: { hasExplorer: form === "laptop", noNetwork: Boolean(OFFLINE) },
    onExit: () => void stop(),
  });
  const stop = async () => {
    await container.stop();
    await org?.stop();
    process.exit();
  };
  process.once("SIGINT", stop).once("SIGTERM", stop).once("SIGHUP", stop); // the last one says that the terminal is gone
  if (SIGN_OUT) void container.signOut(); // the org may take its time to hear of it
  tellWay();
} catch (error) {
  const { code = "", message } = error as NodeJS.ErrnoException;
  const full = `The disk is full. Nothing is lost: make room for ${dataFolder}, and start again`;
  const reasons: Record<string, string> = {
    EADDRINUSE: `Port ${PORT} or the next one is taken. Choose another: PORT=…`,
    ERR_SOCKET_BAD_PORT: `There is no port ${PORT}. Choose a number below 65535: PORT=…`,
    ENOSPC: full,
    SQLITE_FULL: full,
    SQLITE_CANTOPEN: `${dataFolder} belongs to another user. Start as that one, or choose another: DATA_FOLDER=…`,
  };
  console.error(reasons[code] ?? message);
  process.exit(1);
}
