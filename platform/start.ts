// Brings up the container, and with it a demonstration org unless there is a real one, and says where to go.
import { homedir } from "node:os";
import { join } from "node:path";
import { type Options, startContainer } from "#container/container";
import { startOrg } from "#org/org";

const {
  /** The address of another org's login server, and the id under which it knows this program. */
  ORG_ADDRESS,
  CLIENT_ID = "field-service",
  /** The page's port on loopback. The demonstration org takes the next one. */
  PORT = "4747",
  DATA_FOLDER = join(homedir(), ".field-service", "data"),
  /** "laptop", "tablet" or "phone". */
  FORM = "laptop",
} = process.env;

try {
  const org = ORG_ADDRESS ? undefined : await startOrg({ port: Number(PORT) + 1, dataFolder: `${DATA_FOLDER}.org` });
  const container = await startContainer({
    form: FORM as Options["form"],
    org: { address: ORG_ADDRESS ?? org!.address, clientId: CLIENT_ID },
    dataFolder: DATA_FOLDER,
    port: Number(PORT),
    webFolder: join(import.meta.dirname, "../web"),
    onExit: () => void stop(),
  });
  const stop = async () => {
    await container.stop();
    await org?.stop();
    process.exit();
  };
  process.once("SIGINT", stop).once("SIGTERM", stop);
  console.log(`The application is running: open ${container.entrance} in a browser`);
} catch (error) {
  const { code, message } = error as NodeJS.ErrnoException;
  console.error(code === "EADDRINUSE" ? `Port ${PORT} or the next one is taken. Choose another: PORT=…` : message);
  process.exit(1);
}
