/// <reference types="vite/client" />
import { CORE_SCHEMA, load, mergeTag } from "js-yaml";
import snippets from "stored-snippets";
import { fullId } from "#org/crm/ids";

const files: Record<string, string> = import.meta.glob("./demonstration/**/*.yaml", {
  query: "?raw",
  import: "default",
  eager: true,
});

/** Matches names without the prefix of the package, which all its objects and fields have. The data files leave it out. */
const PACKAGE_NAME = /\b(?!ZAVAZ__)([A-Za-z]\w*?__[cr])\b/g;

/** "a0W#12" */
const SHORT_ID = /\b[0-9a-zA-Z]{3}#\d+\b/g;

/** Knows "<<" too, by which a record includes values that several have in common. */
const SCHEMA = CORE_SCHEMA.withTags(mergeTag);

const known = new Map<string, unknown>();

/**
 * Reads a file of the demonstration: "objects" is demonstration/objects.yaml. All callers share the same data, so a change to
 * the data of "configuration" reconfigures the org.
 */
export function readData<T>(name: string): T {
  const text = files[`./demonstration/${name}.yaml`];
  if (text === undefined) throw new Error(`There is no data file ${name}.yaml`);
  if (!known.has(name)) known.set(name, parseData(text));
  return known.get(name) as T;
}

/** Parses a text that is written like the demonstration's files. */
export function parseData<T>(text: string): T {
  return load(text.replace(PACKAGE_NAME, "ZAVAZ__$1").replace(SHORT_ID, fullId), { schema: SCHEMA }) as T;
}

/** The names of the data files in a folder. */
export function dataFilesIn(folder: string): string[] {
  return Object.keys(files)
    .filter((file) => file.startsWith(`./demonstration/${folder}/`))
    .map((file) => file.slice("./demonstration/".length, -".yaml".length));
}

const contents: Record<string, string> = import.meta.glob("./demonstration/files/*", {
  query: "?url&inline",
  import: "default",
  eager: true,
});

/** What a file in demonstration/files contains. */
export function readContent(name: string): Buffer {
  const address = contents[`./demonstration/files/${name}`];
  if (!address) throw new Error(`There is no file ${name}`);
  return Buffer.from(address.slice(address.indexOf(",") + 1), "base64");
}

/** The text of a snippet that ships with the client. */
export function readSnippet(name: string): string {
  const text = snippets[name];
  if (!text) throw new Error(`There is no snippet ${name}`);
  return text;
}
