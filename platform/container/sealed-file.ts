import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { readFileSync, rmSync } from "node:fs";
import { writeDurably } from "#container/durable-files";

const CIPHER = "aes-256-gcm";
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;

/** One value on disk that only the holder of the key can read or change. */
export class SealedFile<T> {
  constructor(
    private readonly file: string,
    private readonly key: Buffer,
  ) {}

  /** Returns undefined if the file is missing, damaged or sealed with another key. */
  read(): T | undefined {
    try {
      const sealed = readFileSync(this.file);
      const decipher = createDecipheriv(CIPHER, this.key, sealed.subarray(0, NONCE_LENGTH));
      decipher.setAuthTag(sealed.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH));
      const text = Buffer.concat([decipher.update(sealed.subarray(NONCE_LENGTH + TAG_LENGTH)), decipher.final()]);
      return JSON.parse(text.toString());
    } catch {
      return undefined;
    }
  }

  write(value: T): void {
    const nonce = randomBytes(NONCE_LENGTH);
    const cipher = createCipheriv(CIPHER, this.key, nonce);
    const text = Buffer.concat([cipher.update(JSON.stringify(value)), cipher.final()]);
    writeDurably(this.file, Buffer.concat([nonce, cipher.getAuthTag(), text]));
  }

  /** For what the container also remembers by itself: if the disk is full, only its next run lacks the value. */
  writeIfPossible(value: T): void {
    try {
      this.write(value);
    } catch {
      // the technician goes on
    }
  }

  remove(): void {
    rmSync(this.file, { force: true });
  }
}
