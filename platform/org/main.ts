// Runs the org by itself: node dist/platform/org.js --port 4300 --data ~/demo-org --scale 100
import { parseArgs } from "node:util";
import { startOrg } from "#org/org";

const { values } = parseArgs({
  options: {
    port: { type: "string", default: "4300" },
    data: { type: "string" },
    scale: { type: "string", default: "1" },
  },
});
/**
 * If the start fails, the process ends here with code 1, so the lines below can count on a running
 * org.
 */
const org = await startOrg({ port: Number(values.port), dataFolder: values.data, scale: Number(values.scale) }).catch(
  ({ message }: Error) => {
    console.error(message);
    process.exit(1);
  },
);
console.log(`The demonstration org answers at ${org.address}`);

for (const signal of ["SIGINT", "SIGTERM"] as const) {
  // Handles each signal once: a second one of the same kind ends the process at once, even if
  // stopping hangs.
  process.once(signal, async () => {
    await org.stop();
    process.exit();
  });
}
