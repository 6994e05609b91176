import { parseArgs } from "node:util";
import { startOrg } from "#org/org";

const { values } = parseArgs({ options: { port: { type: "string", default: "8090" } } });
const org = await startOrg({ port: Number(values.port) });
console.log(`The demonstration org answers at ${org.address}`);
