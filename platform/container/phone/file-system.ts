/*
 * Serves a page's file calls from the files of its workspace. The actions hand their paths on to
 * `files`, while `folder` and `file` also check through `entryOf` that the path holds the kind of
 * entry asked for. `withCodes` wraps the whole set at the end, so what an action throws reaches
 * its caller as a `Failure`.
 */
import { type Files, failureCode } from "#container/files";
import { type Actions, Failure, type PhoneContext } from "#container/phone/services";

export function fileSystem({ workspace: { files } }: PhoneContext): Actions<"FileSystem"> {
  const actions: Actions<"FileSystem"> = {
    open: async () => {
      await files.makeFolder("");
      const { address } = await files.entry("");
      return { root: address, dataFolder: address, externalDataFolder: address };
    },
    folder: async (path, create) => {
      if (create) await files.makeFolder(path);
      return entryOf(files, path, true);
    },
    file: async (path, create) => {
      // Appending an empty text leaves the content of an existing file alone, which writing one
      // would not.
      if (create) await files.append(path, "");
      return entryOf(files, path, false);
    },
    readText: async (path) => String(await files.read(path)),
    readDataAddress: async (path) => `data:;base64,${(await files.read(path)).toString("base64")}`,
    // As "bytes", each character up to U+00FF becomes one byte: "é" is written as E9, otherwise as
    // C3 A9.
    write: (path, content, form) => files.write(path, Buffer.from(content, form === "bytes" ? "latin1" : "utf8")),
    append: (path, content) => files.append(path, content),
    copy: (path, folder, name) => files.copy(path, folder, name),
    remove: (path) => files.remove(path),
    info: (path) => files.info(path),
    list: (path) => files.list(path),
  };
  return withCodes(actions);
}

async function entryOf(files: Files, path: string, isFolder: boolean) {
  const entry = await files.entry(path);
  if (entry.isFolder !== isFolder) throw new Failure({ code: 11 });
  return entry;
}

/** Makes the actions fail with the numbers by which pages know the errors of a file system. */
function withCodes<T extends object>(actions: T): T {
  const wrapped = Object.entries(actions).map(([name, action]) => [
    name,
    async (...args: unknown[]) => {
      try {
        // Without this `await`, a rejected promise would get past the `catch` and keep its raw
        // error.
        return await action(...args);
      } catch (error) {
        throw error instanceof Failure ? error : new Failure({ code: failureCode(error) });
      }
    },
  ]);
  return Object.fromEntries(wrapped);
}
