import { appendFileSync, mkdirSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";

/** The container's own log, a file a day. */
export class Log {
  /** Tokens and keys that no line may show. */
  secrets: () => string[] = () => [];

  constructor(private readonly folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  write(line: string): void {
    const now = new Date();
    const text = this.secrets().reduce((shown, secret) => shown.replaceAll(secret, "***"), line);
    appendFileSync(join(this.folder, fileOf(now)), `${now.toISOString()} ${text}\n`, { mode: 0o600 });
  }

  /** The lines of a day, by the name of its file. */
  async read(name: string): Promise<string> {
    return readFile(this.#pathOf(name), "utf8").catch(() => "");
  }

  async clear(name: string): Promise<void> {
    await writeFile(this.#pathOf(name), "");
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
