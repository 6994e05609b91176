import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { basename, join } from "node:path";

/** How many days a file is kept. */
const LIFE = 14;

/** The most bytes of one day's file. When it grows beyond that, its older half is deleted. */
const LARGEST = 5_000_000;

/** The container's own log, with one file a day. Errors in writing it never stop anything else. */
export class Log {
  /** Tokens and keys that no line may show. */
  secrets: () => string[] = () => [];

  constructor(private readonly folder: string) {}

  write(message: string): void {
    const now = new Date();
    const text = this.secrets().reduce((shown, secret) => shown.replaceAll(secret, "***"), message);
    const line = `${now.toISOString()} ${text.replace(/[\r\n\u2028\u2029]+/g, " ↵ ")}\n`;
    try {
      this.#makeRoom(fileOf(now));
      appendFileSync(join(this.folder, fileOf(now)), line, { mode: 0o600 });
    } catch (error) {
      console.error(line, error);
    }
  }

  /** The lines of a day, by the name of its file. */
  async read(name: string): Promise<string> {
    return readFile(this.#pathOf(name), "utf8").catch(() => "");
  }

  async clear(name: string): Promise<void> {
    await rm(this.#pathOf(name), { force: true });
  }

  #makeRoom(today: string): void {
    const path = join(this.folder, today);
    const size = statSync(path, { throwIfNoEntry: false })?.size;
    if (size === undefined) {
      mkdirSync(this.folder, { recursive: true, mode: 0o700 });
      const oldest = fileOf(new Date(Date.now() - LIFE * 24 * 3600 * 1000));
      for (const name of readdirSync(this.folder)) if (name < oldest) rmSync(join(this.folder, name));
    } else if (size > LARGEST) {
      const lines = readFileSync(path).subarray(size / 2);
      writeFileSync(path, lines.subarray(lines.indexOf("\n") + 1));
    }
  }

  #pathOf(name: string): string {
    if (!/^ConsoleError\d{4}-\d\d-\d\d\.log$/.test(name)) throw new Error(`${basename(name)} is no log`);
    return join(this.folder, name);
  }
}

/** "ConsoleError2026-01-31.log", by the clock of this machine. */
function fileOf(day: Date): string {
  const digits = (value: number) => String(value).padStart(2, "0");
  return `ConsoleError${day.getFullYear()}-${digits(day.getMonth() + 1)}-${digits(day.getDate())}.log`;
}
