import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";

type Text = { content: string };

/** How many texts about one record, or replies to one post, can wait for the server at a time. */
const PLACES = [1, 2, 3, 4, 5];

/** The places of texts that are open in a dialog, or being sent. */
const held = new Set<string>();

/** Keeps a text about a record, or a reply to a post, until the server has it. Other texts may be on their way meanwhile. */
export class PostDraft {
  readonly #places: string[];
  #place: string;
  readonly #draft = new Draft<Text>(() => this.#place);

  constructor(recordId: string, postId = "new") {
    const first = `POST.${recordId}.${postId}`;
    this.#places = PLACES.map((place) => (place === 1 ? first : `${first}.${place}`));
    this.#place = this.#places.find((place) => !held.has(place)) ?? first;
  }

  /** Reserves the place, so that no other text is written there. */
  hold(): void {
    held.add(this.#place);
  }

  /** Frees the place: the next draft may continue its text. */
  release(): void {
    held.delete(this.#place);
  }

  /** Finds a text that was still unsent when the device was switched off, and continues it. */
  async takeUp(isWanted: (content: string) => boolean): Promise<string | undefined> {
    for (const place of this.#places) {
      const left = await new Draft<Text>(() => place).read();
      const isFree = place === this.#place || !held.has(place);
      if (!left || !isFree || !isWanted(left.content)) continue;
      this.release();
      this.#place = place;
      this.hold();
      return left.content;
    }
    return undefined;
  }

  /** Stores the text when typing pauses. */
  write(take: () => Text | undefined): void {
    this.#draft.write(take);
  }

  writeAtOnce(text: Text): void {
    this.#draft.writeAtOnce(text);
  }

  forget(): void {
    this.#draft.forget();
    this.release();
  }
}
