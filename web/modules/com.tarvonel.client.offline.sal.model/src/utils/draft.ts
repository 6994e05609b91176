import { DatetimeUtil } from "#lib/datetimeutils";
import { type Outcome, withFallback } from "#lib/utils";
import { sqlLiteral } from "#lib/utils/sql-literal";
import { Cache } from "./cache.ts";
import { logger, readOrRetry } from "./query.ts";
import { deleteFrom } from "./statements.ts";

/** Typing pauses for so long before it is written down. */
const PAUSE = 300;

/** Who dictates, or types fast, makes no pause: no more than this may get lost. More often would be felt on large pages. */
const LONGEST = 3000;

/** Begins the keys under which drafts are stored. */
export const DRAFT = "DRAFT.";

/** Those that begin with this. */
export async function keysOfDrafts(begin: string): Promise<string[]> {
  const query = `SELECT key FROM ClientCache WHERE key GLOB ${sqlLiteral(`${DRAFT}${begin}*`)}`;
  const rows = await withFallback(readOrRetry<{ key: string }>({ query }), (reason) => {
    logger().error(reason);
    return [];
  });
  return rows.map(({ key }) => key.slice(DRAFT.length));
}

/** As it is stored. By its time a purge finds what nobody has taken up again; earlier versions haven't noted it. */
type Dated<Content> = Content & { writtenAt?: string };

/** What was written and not saved so far. It is still there when the device goes off. */
export class Draft<Content extends object> {
  /** Of what was read last. */
  writtenAt?: string;
  #waiting?: ReturnType<typeof setTimeout>;
  /** When the first of what isn't written down yet was typed. */
  #since?: number;

  /**
   * A key may change while somebody writes: new records get their ids from the server. An id stands between points, so that
   * the sync finds it.
   */
  constructor(private readonly keyOf: () => string) {}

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

  /** Takes the content when typing pauses; without one, what was written down stays. */
  write(take: () => Content | undefined): void {
    clearTimeout(this.#waiting);
    this.#since ??= Date.now();
    const pause = Math.min(PAUSE, this.#since + LONGEST - Date.now());
    this.#waiting = setTimeout(() => {
      this.#since = undefined;
      const content = take();
      if (content) this.writeAtOnce(content);
    }, pause);
  }

  writeAtOnce(content: Content): void {
    this.#stopWaiting();
    const dated: Dated<Content> = { ...content, writtenAt: DatetimeUtil.getCurrentDatetimeGMT() };
    void Cache.writeObjectToDBCache(this.#key, dated);
  }

  /** Goes with what is saved of it: the power may go right after. */
  get forgetting(): string {
    return deleteFrom("ClientCache", { key: this.#key });
  }

  forget(): void {
    this.#stopWaiting();
    void Cache.deleteFromDBCache(this.#key);
  }

  #stopWaiting(): void {
    clearTimeout(this.#waiting);
    this.#since = undefined;
  }
}
