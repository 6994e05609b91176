import type { SealedFile } from "#container/sealed-file";

/** Keeps a value as a sealed file does, but without a disk. */
export function inMemory<T>(): SealedFile<T> {
  let text: string | undefined;
  const file: Pick<SealedFile<T>, "read" | "writeIfPossible" | "remove"> = {
    read: () => (text === undefined ? undefined : JSON.parse(text)),
    writeIfPossible: (value) => {
      text = JSON.stringify(value);
    },
    remove: () => {
      text = undefined;
    },
  };
  return file as SealedFile<T>;
}
