import { DatetimeUtil } from "#lib/datetimeutils";
import { type Outcome, withFallback } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { Cache } from "./cache.ts";
import { logger, readOrRetry } from "./query.ts";
import { deleteFrom } from "./statements.ts";

/** A draft is stored after a pause in typing of this many milliseconds. */
const PAUSE = 300;

/**
 * Somebody who dictates or types fast makes no pause, so a draft is stored after this time in any case. Storing it more
 * often would slow down large pages.
 */
const LONGEST = 3000;

/** The prefix of the keys under which drafts are stored. */
export const DRAFT = "DRAFT.";

/** The keys of all drafts that begin with this text. */
export async function keysOfDrafts(begin: string): Promise<string[]> {
  const query = `SELECT key FROM ClientCache WHERE key GLOB ${sqlLiteral(`${DRAFT}${begin}*`)}`;
  const rows = await withFallback(readOrRetry<{ key: string }>({ query }), (reason) => {
    logger().error(reason);
    return [];
  });
  return rows.map(({ key }) => key.slice(DRAFT.length));
}

/** A draft as it is stored. A purge uses the time to find abandoned drafts. Drafts from earlier versions have none. */
type Dated<Content> = Content & { writtenAt?: string };

/** Input that isn't saved yet. It survives if the device goes off. */
export class Draft<Content extends object> {
  /** The time of the draft that was read last. */
  writtenAt?: string;
  #waiting?: ReturnType<typeof setTimeout>;
  /** Takes the input that waits for a pause in typing. */
  #take?: () => Content | undefined;
  /** When the oldest input that isn't stored yet was typed. */
  #since?: number;

  /**
   * The key may change while somebody types, since new records get their ids from the server. An id must stand between
   * full stops, so that the sync finds it.
   */
  constructor(readonly keyOf: () => string) {}

  get #key(): string {
    return DRAFT + this.keyOf();
  }

  read(): Outcome<Content | null> {
    return Cache.readObjectFromDBCache<Dated<Content>>(this.#key).then((stored) => {
      if (!stored) return null;
      const { writtenAt, ...content } = stored;
      this.writtenAt = writtenAt;
      return content as unknown as Content;
    });
  }

  /** Stores the content when typing pauses. If `take` returns none, the stored draft stays. */
  write(take: () => Content | undefined): void {
    clearTimeout(this.#waiting);
    this.#take = take;
    this.#since ??= Date.now();
    const pause = Math.min(PAUSE, this.#since + LONGEST - Date.now());
    this.#waiting = setTimeout(() => this.writeWaiting(), pause);
  }

  /** Stores what waits for a pause in typing, if anything does. */
  writeWaiting(): void {
    const take = this.#take;
    this.#stopWaiting();
    const content = take?.();
    if (content) this.writeAtOnce(content);
  }

  writeAtOnce(content: Content): void {
    this.#stopWaiting();
    const dated: Dated<Content> = { ...content, writtenAt: DatetimeUtil.getCurrentDatetimeGMT() };
    void Cache.writeObjectToDBCache(this.#key, dated);
  }

  /**
   * The statement that deletes the draft. Run it in the transaction that saves the input: the power may fail right
   * afterwards.
   */
  get forgetting(): string {
    return deleteFrom("ClientCache", { key: this.#key });
  }

  forget(): void {
    this.#stopWaiting();
    void Cache.deleteFromDBCache(this.#key);
  }

  #stopWaiting(): void {
    clearTimeout(this.#waiting);
    this.#take = undefined;
    this.#since = undefined;
  }
}
