import { DatetimeUtil } from "#lib/datetimeutils";
import { type Outcome, withFallback } from "#lib/utils";
import { type Sql, sql } from "#lib/utils/sql";
import { TypingPause } from "#lib/utils/typing-pause";
import { Cache } from "./cache.ts";
import { logger, readOrRetry } from "./query.ts";
import { deleteFrom } from "./statements.ts";

/** The prefix of the keys under which drafts are stored. */
export const DRAFT = "DRAFT.";

/** The keys of all drafts that begin with this text. */
export async function keysOfDrafts(begin: string): Promise<string[]> {
  const query = sql`SELECT key FROM ClientCache WHERE key GLOB ${`${DRAFT}${begin}*`}`;
  const rows = await withFallback(readOrRetry<{ key: string }>({ query }), (reason) => {
    logger().error(reason);
    return [];
  });
  return rows.map(({ key }) => key.slice(DRAFT.length));
}

/** A draft as it is stored. A purge uses the time to find abandoned drafts. */
type Dated<Content> = Content & { writtenAt: string };

/** What a save needs of the draft of its input: it deletes the draft in its own transaction. */
export type SavedDraft = Pick<Draft<object>, "forgetting">;

/** Input that isn't saved yet. It survives if the device goes off. */
export class Draft<Content extends object> {
  /** The time of the draft that was read last. */
  writtenAt?: string;
  readonly #pause = new TypingPause(300);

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
    this.#pause.wait(() => {
      const content = take();
      if (content) this.writeAtOnce(content);
    });
  }

  /** Stores what waits for a pause in typing, if anything does. */
  writeWaiting(): void {
    this.#pause.end();
  }

  writeAtOnce(content: Content): void {
    this.#pause.cancel();
    const dated: Dated<Content> = { ...content, writtenAt: DatetimeUtil.getCurrentDatetimeGMT() };
    void Cache.writeObjectToDBCache(this.#key, dated);
  }

  /**
   * The statement that deletes the draft. Run it in the transaction that saves the input: the power may fail right
   * afterwards.
   */
  get forgetting(): Sql {
    return deleteFrom("ClientCache", { key: this.#key });
  }

  forget(): void {
    this.#pause.cancel();
    void Cache.deleteFromDBCache(this.#key);
  }
}
